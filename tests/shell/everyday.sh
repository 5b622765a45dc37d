# Lines that people type: output, status and files are the same everywhere, and who fails says something.
umask 0 # links have modes, too
files='mkdir d d/e d/empty; ln -s d l; echo one two >f; echo deep >d/e/f; echo hidden >d/.g; echo -n "no end" >e
echo "one
two three

  two *a.c
# abc 4 x]
-n T" >g'

mkdir work; cd work; sh -c "$files"
for line in \
    'ls' 'ls -a' 'ls -A d; ls -1 d' 'ls no f' 'ls -d d f' 'ls -R' 'ls -R d f' 'ls d f' 'ls -r d' \
    'ls l' 'ls -y' 'cat f g' 'cat -n g f' 'cat no f' 'cat d' 'cat <f' 'cat -n <e' 'cat -y f' \
    'cat e' 'head f' 'head -2 g' 'head -n 1 f g' 'head -n3 <g' 'head -n 0 g' 'head -n x g' \
    'head no f' 'head -n' 'head e' 'cat g | head -1' 'tail f' 'tail -2 g' 'tail -n 1 f g' \
    'tail -n +3 <g' 'tail -n 0 g' 'tail -n x g' 'tail no f' 'tail -n 2 e' 'cat g | tail -1' \
    'tail -n +1 f g; tail -n 99 g' 'wc f' 'wc f g no' 'wc -l e f g' 'wc -w <g' 'wc -lc g' \
    'cat g | wc' 'cat g | wc -l' 'wc -y f' 'wc -c f g' 'grep two f' 'grep -c two f g' \
    'grep -i TWO f g no' 'grep -q two f' 'grep -q no f' 'grep -q two no f' 'grep -q two f no' \
    'grep no f' 'grep no no' 'grep' 'grep -k two' 'grep -n two f g' 'grep -vn t g' 'grep ^t g' \
    'grep "e$" g' 'grep ^$ g' 'grep "t.*e" g' 'grep "^[a-f]" g' 'grep "[^a-z ]" g' 'grep "^ *t" g' \
    'grep "o*e" g' 'grep "*" g' 'grep "\*" g' 'grep "^*" g' 'grep "a.c" g' 'grep "a\.c" g' \
    'grep -F a.c g' 'grep -F "*" g' 'grep "[]]" g' 'grep "[a" g' 'grep "a\\" g' 'grep "a[.]c" g' \
    'grep "[[:digit:]][[:space:]]" g' 'grep "[[:no:]]" g' 'grep -v "^[[:space:]]*#" g' \
    'grep "x*$" f' 'grep "" g' 'grep -c "" e f' 'grep -r deep' 'grep -r deep .' 'grep -rl deep d' \
    'grep -rc deep d/e' 'grep deep d' 'grep -rn o f' 'grep -rh' 'grep -il T f g e' \
    'cat g | grep two' 'grep two <g' 'grep e e' 'grep two g -n' 'grep -- -n g' 'grep -ivc T g' \
    'grep -i "[^T]WO" g' 'grep -c -i [E-G] g' 'grep -r hidden d/' 'ls | grep -v "[a-f]"' \
    '/bin/echo -n x; /bin/echo -e "a\tb\0101\\\\c\q"; /bin/echo -x "a\tb"; /bin/echo -ne "a\n"; /bin/echo; /bin/echo - -n' \
    'sleep 0; sleep' 'sleep 0.01' 'sleep .01s; sleep 0m' 'sleep 1y' 'sleep x' 'date no' \
    '/bin/kill no' '/bin/kill -s no 1' '/bin/kill -0 $$' \
    'printf "%s %d|%5s|%-3s|%03d|%x|%%\n" a 5 b c 7 255' 'printf "%s-%s\n" a b c; printf "no\tend"' \
    'printf "%b|%s\n" "a\tb" "a\tb" "" x; printf "%d\n" x; printf' 'printf "text\n" more; printf -- "-%c\n" xy' \
    'printf "\101\1012\0501\60\n%b\n" "\0101\01012"' \
    'for p in a a/b /a/b.c a//b/ / "" /a .c; do basename "$p" .c; dirname "$p"; done' 'basename; dirname'
do
    /bin/echo "== $line"; sh -c "$line" 2>../errors; echo "status $?"; [ -s ../errors ] && echo complains
done
cd ..; rm -r work

for line in \
    'mkdir new' 'mkdir d' 'mkdir no/new' 'mkdir -p no/new/er d/e' 'mkdir -p f' 'mkdir -p f/new' \
    'mkdir' 'mkdir -p /; mkdir -p ./a//b/; mkdir -vx c' 'rmdir d' 'rmdir d/empty' 'rmdir f' 'rm f' \
    'rm no' 'rm -f no f' 'rm d' 'rm -f d' 'rm -r d f no' 'rm -rf d f no' 'rm -f' 'rm' 'rm -Rf d/' \
    'rm * -r' 'rm * -k' 'rm -- -f; rm -rf .' 'rm -f f/no' 'rm -r l; rm -r l/' 'cp f new' 'cp f g' \
    'cp f d' 'cp f g d' 'cp f g h' 'cp d new' 'cp -r d new' 'cp -r d d/e; rm -r d/e/d' \
    'cp -r d f new' 'cp -r d f' 'cp -r f d/empty/' 'cp -r d/. new' 'mkdir new; cp -r d/e/.. new' \
    'mkdir new; cp -r d/. new; cp -R d/* new; cp -r d new' 'cp f no/new' 'cp f new/' \
    'cp -r d new/' 'mv f new/' 'mv d new/' 'touch new/' 'mkdir new/' 'rm f/' 'cp f d/' 'cp f f' \
    'cp -r d d; rm -r d/d' 'cp f' 'cp no f' 'chmod 700 f d/e; cp f new; cp -r d old' \
    'umask 077; chmod 755 f d; cp -p f new; cp -a d old; cp f other' 'cp -r l new; cp l f' \
    'cp -y f new' 'touch -c new; chmod 400 g; [ -w g ] || new="chmod 400 g"; cp -f f g; $new' \
    'sleep 0.01; cp -p f new; cp f newer; ls -t f new newer' 'mv f g' 'mv f d' 'mv d f' \
    'mv f d/e d/empty' 'mv -f f new' 'mv no f' 'mv d d/e' 'mv f f' 'mv f' 'mv d new' \
    'ln f new; cat new' 'ln f g' 'ln -f f g' 'ln -f no f' 'ln -s f g' 'ln -sf f g; cat g' \
    'ln -s no new; cat new' 'ln -sf f f' 'ln -s d new; ln -sfn f new; cat new' 'ln d new' \
    'ln -sn f l' 'touch f new; cat new' 'touch no/new' 'touch' 'touch -c new f' 'touch d' \
    'chmod +x f; chmod -x g' 'chmod u+x,go-r f' 'chmod a=r f; chmod u+w f' 'chmod -R go= d' \
    'chmod -R 700 d f' 'chmod u+s,+t f' 'chmod 8 f' 'chmod +q f' 'chmod +x' 'chmod 644 no f' \
    'chmod -R a+X .' 'sleep 0.01; touch g; sleep 0.01; touch e; ls -tr e f g; ls -t e f g' \
    'echo x | cat f - g' 'cat f >>f' 'grep two f >>f' \
    'date +%Y-%m-%d >x; date +%F >y; grep "$(cat x)" y >z; grep -c "^20[0-9][0-9]-[01][0-9]-[0-3][0-9]$" <z; rm x y z'
do
    mkdir work; cd work; sh -c "$files"
    /bin/echo "== $line"; sh -c "$line" 2>../errors; echo "status $?"; [ -s ../errors ] && echo complains
    ls -lR | while read -r mode links user group size month day time name; do echo "$mode $name"; done
    cat * */* */*/* 2>../errors; cd ..; rm -r work
done
rm errors
# Names for what a program has open, and a folder for what several share.
{ echo oops >/dev/stderr; } 2>&1 | cat /dev/stdin >/dev/stdout
echo shared >/dev/shm/$$ && cat /dev/shm/$$; rm /dev/shm/$$
