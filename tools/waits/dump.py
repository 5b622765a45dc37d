"""What gcc makes of a source: functions, their blocks, and what each block calls with what."""

import dataclasses
import re

PLACE = re.compile(r"\[(?:([\w./+]+):(\d+):\d+(?: discrim \d+)?|0:0)\] ?")
HEADER = re.compile(r"^;; Function (.*) \((\S+), funcdef_no=")
CALL = re.compile(r"(?:(\S+) = )?([A-Za-z_][\w.]*) \((.*)\);")
ASSIGNMENT = re.compile(r"(\S+) = (.*);")


@dataclasses.dataclass
class Call:
    function: str
    arguments: list
    result: str
    place: str


@dataclasses.dataclass
class Function:
    title: str  # without arguments, and without those of templates
    name: str  # for the linker
    place: str = ""
    parameters: list = dataclasses.field(default_factory=list)
    types: dict = dataclasses.field(default_factory=dict)
    values: dict = dataclasses.field(default_factory=dict)  # all that a variable or field is set to
    blocks: dict = dataclasses.field(default_factory=dict)
    after: dict = dataclasses.field(default_factory=dict)  # the blocks behind each; if true, first
    conditions: dict = dataclasses.field(default_factory=dict)

    def origin(self, text):
        """What an expression stands for, as far as one can tell."""
        for _ in range(9):
            text = re.sub(r"^\([^()]*(\([^()]*\))?[^()]*\) (?=[\w&*])", "", text)
            if len(self.values.get(text, ())) != 1:
                break
            text = self.values[text][0]
        return text

    def type_of(self, name):
        """Of a variable. Each value that it takes has a number of its own."""
        return self.types.get(name) or self.types.get(re.sub(r"(\.\d+)?_\d+$", "", name))


def without_templates(text):
    while text != (shorter := re.sub(r"(?<!operator)<[^<>]*>", "", text)):
        text = shorter
    return text


def split(text):
    """The arguments of a call: commas in brackets do not count."""
    parts, depth = [""], 0
    for c in text:
        depth += (c in "([{") - (c in ")]}")
        if c == "," and depth == 0:
            parts.append("")
        else:
            parts[-1] += c
    return [part.strip() for part in parts if part.strip()]


def one_name(name):
    """A constructor, or destructor, has two names that mean the same here."""
    return re.sub(r"(?<=[a-zE])([CD])1(?=I?E)", r"\g<1>2", name) if name[:2] == "_Z" else name


def parse(path):
    """Reads what -fdump-tree-ssa-lineno-asmname writes."""
    found, f, block, last, labels = [], None, None, "", {}
    for raw in open(path, errors="replace"):
        if match := HEADER.match(raw):
            title = match[1].replace("(anonymous namespace)::", "").replace("operator()", "call")
            title = re.sub(r"\(.*?\)|{lambda.*}", "", without_templates(title))
            f = Function(title, one_name(match[2]))
            found.append(f)
            block, labels = None, {}
            continue
        if f is None:
            continue
        places = [f"{match[1]}:{match[2]}" for match in PLACE.finditer(raw) if match[1]]
        line = re.sub(r'"(\\.|[^"\\])*"', '""', PLACE.sub("", raw))
        line = re.sub(r"\b(\w+)_\d+\(D\)", r"\1", line).strip()
        f.place = f.place or (places[0] if places else "")
        if match := re.match(r"<bb (\d+)>", line):
            before, block = block, int(match[1])
            f.blocks[block], f.after[block] = [], []
            if before and not last.startswith(("goto", "return", "switch")):
                f.after[before].append(block)
        elif line == "{":  # the line before it says what goes in
            parameters = split(without_templates(last.split(" (", 1)[1].removesuffix(")")))
            f.parameters = [re.findall(r"[\w.#]+", part)[-1] for part in parameters]
            f.types = dict(zip(f.parameters, parameters))
        elif block is None:
            if match := re.match(r"(.*?)([\w.]+)(\[.*\])?;$", line):
                f.types[match[2]] = match[1]
        elif match := re.match(r"goto <bb (\d+)>", line):
            f.after[block].append(int(match[1]))
        elif match := re.match(r"if \((.*)\)$", line):
            f.conditions[block] = match[1]
        elif match := re.match(r"(<L\d+>):", line):
            labels[match[1]] = block
        elif line.startswith("switch "):
            f.after[block] += re.findall(r"<L\d+>", line)
        elif match := re.match(r"# (\S+) = PHI <(.*)>", line):
            f.values[match[1]] = [re.sub(r"\(\d+\)$", "", part) for part in split(match[2])]
        elif match := re.match(r"return (.*);", line):
            f.values["return"] = [match[1]]
        elif match := CALL.fullmatch(re.sub(r" \[(tail|return|must).*?\]", "", line)):
            place = places[0] if places else f.place
            function = one_name(match[2])
            f.blocks[block].append(Call(function, split(match[3]), match[1], place))
            if match[1]:
                f.values.setdefault(match[1], []).append(f"{function} ({match[3]})")
        elif match := ASSIGNMENT.fullmatch(line):
            f.values.setdefault(match[1], []).append(match[2])
        elif line == "}":
            for following in f.after.values():
                following[:] = [labels.get(to, to) for to in following]
        if line and line[0] not in "[;":
            last = line
    return found
