# Each line of `lines` runs by itself, in a folder with a few files.
here=$PWD
export HOME=/nowhere # on neither machine: a pattern would find it
while read -r line; do
    mkdir box box/d; cd box
    for f in a b 'two words' .hidden d/f; do echo "this is" "$f" >"$f"; done
    sh -c "$line" 2>"$here/complaints" </dev/null
    echo "$line: status $?"
    cd "$here/box"; [ -s ../complaints ] && echo "which complains"
    for f in * d/* new/*; do
        case $f in a | b | 'two words' | d/f) [ "$(cat "$f" 2>/dev/null)" = "this is $f" ] && continue ;; esac
        [ -f "$f" ] && { echo "$f:"; cat "$f"; }
    done
    cd ..; rm -r box
done <"${0%/*}/lines"
rm complaints
