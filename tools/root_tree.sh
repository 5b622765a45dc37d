# What a root directory holds, on a disk or on a server. To be sourced by bash, with `root` set.

# fill_root FOLDER [MORE]...: the programs of user/, and the contents of further folders
fill_root() {
    local folder=$1 more
    shift
    mkdir -m 755 "$folder"/{bin,sbin,dev,etc,mnt,tmp,root}
    chmod 755 "$folder"
    mkdir "$folder/dev/shm"
    chmod 1777 "$folder"/{tmp,dev/shm}
    install -m 755 -t "$folder/bin" "$root"/build/user/bin/*
    install -m 755 -t "$folder/sbin" "$root"/build/user/sbin/*
    mips-linux-gnu-strip "$folder"/{bin,sbin}/*
    ln -s halt "$folder/sbin/reboot"
    for more; do
        cp -R "$more"/. "$folder"
    done
}

# Name, kind, numbers and permissions of the nodes in /dev.
devices=(
    console,char,major=0,minor=0,mode=600
    constty,char,major=0,minor=1,mode=600
    tty,char,major=1,minor=0,mode=666
    mem,char,major=2,minor=0,mode=600
    kmem,char,major=2,minor=1,mode=600
    null,char,major=2,minor=2,mode=666
    full,char,major=2,minor=11,mode=666
    zero,char,major=2,minor=12,mode=666
    log,char,major=6,minor=0,mode=600
    stdin,char,major=10,minor=0,mode=666
    stdout,char,major=10,minor=1,mode=666
    stderr,char,major=10,minor=2,mode=666
    bpf,char,major=11,minor=0,mode=600
    random,char,major=39,minor=0,mode=666
    urandom,char,major=39,minor=1,mode=666
    scsibus0,char,major=42,minor=0,mode=600
    scsibus1,char,major=42,minor=1,mode=600
    usb,char,major=45,minor=255,mode=600
    usb0,char,major=45,minor=0,mode=600
    usb1,char,major=45,minor=1,mode=600
    pci0,char,major=66,minor=0,mode=600
    clockctl,char,major=69,minor=0,mode=660
    ksyms,char,major=76,minor=0,mode=440
    ptm,char,major=165,minor=1,mode=666
    drvctl,char,major=167,minor=0,mode=444
    veriexec,char,major=170,minor=0,mode=600
)
for unit in {0..7}; do
    for partition in 0:a 1:b 2:c 3:d 4:e 5:f 6:g 7:h; do
        minor=$((unit * 16 + ${partition%:*})) name=sd$unit${partition#*:}
        devices+=("$name,block,major=8,minor=$minor" "r$name,char,major=8,minor=$minor")
    done
done

pair=0
for name in {p..w}{{0..9},{a..f}}; do
    devices+=("tty$name,char,major=4,minor=$pair,mode=666" "pty$name,char,major=5,minor=$pair,mode=666")
    pair=$((pair + 1))
done
