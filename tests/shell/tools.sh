# The tools, over files that they make.
mkdir work; cd work
i=0
while [ $i -lt 40 ]; do echo "line $i of the first file"; i=$((i+1)); done > first
cat first | grep 3 | grep -v 1 > second
wc -l < first; wc -c < second; grep -c line first second
cat first first first first first first first first > big
cat big big big big big big big big > bigger; cp bigger copy
cat bigger | cat | cat | wc -c; cat copy | grep "line 7 " | wc -l
mkdir sub sub/deeper; mv second sub; ln first sub/hard; ln -s sub/hard soft; cp first big sub/deeper
cat soft | wc -l; ls; ls sub sub/deeper; ls -a sub | wc -l
rm first; cat sub/hard | wc -l
chmod 755 sub/hard; [ -x sub/hard ]; echo $?; [ -x big ]; echo $?
rmdir sub 2>/dev/null; echo $?
echo '#!/bin/sh
echo "a script with $1"' > script; chmod 755 script; ./script "an argument"
for name in a b c d e f g h; do cp bigger many-$name; done; cat many-* | wc -c
rm many-[a-f]; echo many-*; cat many-g | wc -l
cd ..; rm -r work/sub work/many-*; ls work
mkdir kept; cd kept; echo safe > file; rm -r . 2>/dev/null; echo $?; rm -r ../kept/.. 2>/dev/null; echo $?; cat file; cd ..; rm -r kept
echo lost 2>/dev/null > /dev/full || echo "echo noticed"
ls / 2>/dev/null > /dev/full || echo "ls noticed"
