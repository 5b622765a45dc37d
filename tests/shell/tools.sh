# The tools, over files that they make.
mkdir work; cd work
i=0
while [ $i -lt 40 ]; do echo "line $i of the first file"; i=$((i+1)); done > first
cat first | grep 3 | grep -v 1 > second
wc -l < first; wc -c < second; grep -c line first second
cat first first first first first first first first > big
cat big big big big big big big big > bigger; cp bigger copy
for n in 3 637 638 2559 2560 9999; do tail -n $n bigger | head -n 1; tail -n $n bigger | wc -c; done
{ read -r line; tail -n 9999; } <bigger | wc -c
cat bigger | cat | cat | wc -c; cat copy | grep "line 7 " | wc -l
mkdir sub sub/deeper; mv second sub; ln first sub/hard; ln -s sub/hard soft; cp first big sub/deeper
cat soft | wc -l; ls; ls sub sub/deeper; ls -a sub | wc -l
rm first; cat sub/hard | wc -l
ls -l sub/deeper | while read -r mode links user group size month day time name; do echo "$size $name"; done; ln sub/hard; ls; rm hard
chmod 755 sub/hard; [ -x sub/hard ]; echo $?; [ -x big ]; echo $?
rmdir sub 2>/dev/null; echo $?
echo '#!/bin/sh
echo "a script with $1"' > script; chmod 755 script; ./script "an argument"
# Also one whose interpreter is a script, and one that is its own.
echo "#!$PWD/inner -x  y" > outer; echo 'for i; do echo "<${i##*/}>"; done' > inner; chmod 755 outer inner; ./outer 1 "2 3"; echo $?
echo '#!/bin/sh' > start; cat start inner > whole; cp whole inner; ./outer 1 "2 3"; echo $?
echo "#!$PWD/outer" > third; chmod 755 third; ./third 1; echo $?; echo '#!/nosuch' > inner; ./outer 2>/dev/null; echo $?
echo "#!$PWD/inner" > inner; ./inner 2>/dev/null || echo refused; rm outer inner start whole third
for name in a b c d e f g h; do cp bigger many-$name; done; cat many-* | wc -c
rm many-[a-f]; echo many-*; cat many-g | wc -l
cd ..; rm -r work/sub work/many-*; ls work
mkdir kept; cd kept; echo safe > file; rm -r . 2>/dev/null; echo $?; rm -r ../kept/.. 2>/dev/null; echo $?; cat file; cd ..; rm -r kept
echo lost 2>/dev/null > /dev/full || echo "echo noticed"; pwd 2>/dev/null > /dev/full || echo "pwd noticed"
ls / 2>/dev/null > /dev/full || echo "ls noticed"

# Nothing is lost by a misunderstanding.
mkdir p q all full; echo one > p/f; echo two > q/f; echo three > c; echo deep > full/f; ln -s full link
cp c . 2>/dev/null; echo $?; cat c; cp p c 2>/dev/null; echo $?; cat c; mv c ./c 2>/dev/null; echo $?
mv p/f q/f all 2>/dev/null || echo refused; cat p/f all/f 2>/dev/null; cat q/f; cp nosuch/f q/f all 2>/dev/null; echo $?; cat all/f
mv full/ all/; cat all/full/f; ls all/full; ln -s all/full there; rm -r there/ 2>/dev/null; echo $?; mv there/ gone 2>/dev/null; echo $?; [ -d there/ ]; echo $?
cat c >> c 2>/dev/null; echo $?; cat p* c* > copies 2>/dev/null; cat copies; grep t nosuch c 2>/dev/null; echo $?
for tool in mkdir rmdir rm "chmod 600" kill; do $tool 2>/dev/null; [ $? = 0 ] && echo $tool; done; ls q c
chmod "" c 2>/dev/null; [ $? = 0 ] || echo kept; ln -s c only; mv only c 2>/dev/null; echo $?; mv only . 2>/dev/null; echo $?; mv only ./only 2>/dev/null; echo $?; mkdir box; ln -s box/c way; mv c box; mv way box/c 2>/dev/null; cat box/c; mv box/c .
line=0123456789abcdef; for i in 1 2 3 4 5 6 7 8 9 10 11; do line=$line$line; done; echo $line x > long
grep -c f long; grep -v nothing long | wc -c; grep "f x" long | wc -l; rm -r p q all c copies link there only way box long
for i in 1 2 3 4 5 6 7 8 9 10 11 12; do echo a line of words & done | cat
mkdir home; echo kept >home/f; while read u; do rm -r home/$u; done 2>/dev/null <home; read u 2>/dev/null <home || cat home/f; rm -r home
for i in 1 2 3 4; do line=$line$line; done; echo "$line" >long; wc -c <long; rm long
