# What the shell's language means: every shell prints the same.
x=hello y="a  b"
echo $x "$y" $y '$x' "${x}s" a'b'"c" $x$y
e=; echo "[$e]" [$e] $e # nothing is no word, unless it is quoted
echo "two
lines" con\
tinued a#b "$(echo "in $(echo deeper)")"
echo one \
# two
echo three \
    && echo four
false |\
| echo five &\
& ls nosuch 2\
>\
>errors; echo $\
{x} "$\
(wc -l <errors)"; rm errors

for i in 1 2 3; do echo -n "$i "; done; echo
i=0
while [ $i -lt 5 ]; do
    i=$((i+1))
    if [ $i = 2 ]; then continue; elif [ $i -eq 4 ]; then break; fi
    echo i=$i
done
until [ $i = 0 ]; do i=$((i - 1)); done; echo $i
for i in a b; do for j in 1 2 3; do [ $j = 2 ] && continue 2; echo $i$j; done; done
echo $((1+2*3)) $(( (1+2)*3 )) $((7%4-10/3)) $((1<2 && 3>=3)) $((-5/2)) $((2-3-4))

false || echo or; true && echo and; ! true; echo $?
(x=inner; exit 3); echo $? $x
false; echo $?; x=$(false); echo $?
{ echo b; echo a; } | while read -r line; do echo "<$line>"; done
sh -c 'exit 5'; echo $?; sh -c 'echo $# "$1" $0' name "two words" 3
export E=5; F=6 sh -c 'echo $E $F'; echo "[$F]"
sh -c 'for f in "$@"; do echo "[$f]"; done; shift; echo "$*"' name 1 "2  3" "" 4
sh -c 'for f in "${@}" "$@" end; do echo "[$f]"; done'
sh -c 'kill -9 $$'; echo $?; sh -c 'kill -INT $$'; echo $?; sh -c 'kill -URG $$'; echo $?

mkdir d; cd d; : > b; : > a; : > 'c d'; : > .h
echo *; echo ? [!a]; echo "*" \* zz* .h*; v='a*'; echo $v "$v"; cd ..; echo d/*; echo */[a-b]
exec 3>g; echo three >&3; exec 3>&-; cat g; (exec 4>&1 <&- >&-; echo "$(echo closed)" | cat >&4)
a=$(echo "x  y"; echo z); echo "$a"; echo $a
echo out > f; echo more >> f; cat < f; while read a b; do echo "$b-$a"; done < f
{ echo error >&2; } 2>&1 | cat; { echo lost; } >/dev/null; cat nosuchfile 2>/dev/null; echo $?
sleep 0 & wait; echo $?; sleep 1 & kill $!; wait $!; echo $?
rm -r d f g
sleep 0 & a=$!; sh -c 'exit 3' & wait $a $!; echo $?; sh -c 'exit 3' & a=$!; sleep 0 & wait $a $!; echo $?
sleep 0 & a=$!; sh -c 'exit 3' & wait; wait $a; echo $?; wait $!; echo $?; wait $!; echo $?

# `..` leads back to where a link stands, and PWD names the folder.
mkdir d d/e d/e/f g; ln -s d/e/f link; here=$PWD
cd link; [ "$(pwd)" = "$PWD" ]; echo $?; cd ..; ls; cd link/../g; cd "$OLDPWD"; ls; cd ./d//e/; ls ..; ls $PWD; cd "$here"
(cd /; cd ..; pwd; cd bin/; pwd; cd ../etc/.; pwd); cd g; rmdir ../g; cd ..; PWD=/nosuch; cd d; ls; cd ..; rm -r $PWD/d; ls; rm link
mkdir d; cd d; mv ../d ../e; cd "$(pwd -P)"; cd ..; ls; rmdir e
X=old; Y=1; X=new sh -c 'echo $X,$Y'; echo $X; Z=1 true; echo "[$Z]"
sleep 9 & kill -TERM $!; wait $!; echo $?; sleep 9 & kill -KILL $!; wait $!; echo $?
# Whoever leaves many jobs behind ends at once, too.
kill $(sh -c 'sleep 999 >f 2>&1 & echo $!; for i in 1 2 3 4 5; do for j in 1 2 3 4 5; do : & done; done
    for i in $(sleep 1); do :; done'); echo $?; rm f

# Those that have ended keep neither what was in their files nor, for ever, their places.
x=0123456789abcdef; for i in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16; do x=$x$x; done; echo -n $x >f; x=
i=0; while [ $i -lt 300 ]; do true <nosuch >f & i=$((i+1)); done 2>/dev/null; wc -c <f
sleep 1; : & jobs >/dev/null 2>ended; [ $(wc -l <ended) -lt 300 ]; echo $?; rm f ended

y="it's  *"; export x=$y; set >vars; x=; . ./vars; echo "$x"; rm vars
echo $(echo a # b) it's
) c
sleep 0 & while kill -0 $! 2>/dev/null; do :; done; echo ended

# Texts stand behind the line that they are for.
cat <<END; cat <<'END' | cat -; cat <<-END
$x "$(echo quoted "in" there)" `echo old` \$x \\ "\"" '$((1+1))' \
joined ${nosuch:-word}
END
$x \$x \\ $(nosuch) \
END
		without	tabs
	END
while read -r a; do cat <<A; done <<B
<$a>
A
1
2
B
x=$(cat <<END
a ) in $(cat <<DEEPER
deeper
DEEPER
)
END
); echo "$x"; case $x in *deeper*) cat <<END;; esac
in a case
END
x=0123456789abcdef; for i in 1 2 3 4 5 6 7 8 9 10 11; do x=$x$x; done; wc -c <<END; read -r a <<END
$x
END
$x
END
echo ${#a} $(read -r a <<END; echo ${#a}
$x
$x
END
)
sh -c 'cat <<END
without an end'; echo
usage() { cat <<END; }; x=1
usage: $1
END
usage "a  b"; usage() {
    cat <<-END
	$x $#
	END
}
usage c; x=$(usage); echo "$x"
