import { PYTHON_EXTRACTION_INPUT_CHARS } from '../limits.ts';

/** The helper's exit code when the interpreter has no rope. */
export const ROPE_MISSING_EXIT_CODE = 3;

/**
 * Extracts a variable or a function from a copy of one document. Its arguments are a private directory for the copy,
 * then directories in which rope is looked for first. It reads `source`, `kind`, `start` and `end` as JSON, and prints `text`.
 */
export const ROPE_SNAPSHOT_HELPER = String.raw`
import ast, io, json, os, re, sys

snapshot = sys.argv[1]
sys.path[:0] = sys.argv[2:]
try:
    from rope.base.change import ChangeContents
    from rope.base.project import Project
    from rope.refactor.extract import ExtractMethod, ExtractVariable
except ModuleNotFoundError as error:
    if error.name != "rope":
        raise
    print(error, file=sys.stderr)
    sys.exit(${ROPE_MISSING_EXIT_CODE})

request = json.loads(io.TextIOWrapper(sys.stdin.buffer, encoding="utf-8").read(${PYTHON_EXTRACTION_INPUT_CHARS}))
source = request["source"]
text = source.replace("\r\n", "\n")

used = set()
for node in ast.walk(ast.parse(text)):
    if isinstance(node, ast.Name):
        used.add(node.id)
    elif isinstance(node, ast.arg):
        used.add(node.arg)
    elif isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef, ast.ClassDef)):
        used.add(node.name)
    elif isinstance(node, ast.alias):
        used.add(node.asname or node.name.split(".")[0])

is_variable = request["kind"] == "variable"
name = base = "new_variable" if is_variable else "new_function"
suffix = 0
while name in used:
    suffix += 1
    name = "%s_%d" % (base, suffix)


def position(units):
    return len(source.encode("utf-16-le")[: 2 * units].decode("utf-16-le").replace("\r\n", "\n"))


# Rope would read the copy in the encoding that the document declares, but the copy is UTF-8.
declaration = re.match(r"(?:.*\n)??[ \t\f]*#.*?coding[:=].*", text)
declared = declaration.group().split("\n")[-1] if declaration else ""
masked = declared.replace("coding", "CODING")

with open(os.path.join(snapshot, "snapshot.py"), "w", encoding="utf-8", newline="") as file:
    file.write(text.replace(declared, masked, 1))

project = Project(
    snapshot,
    ropefolder=None,
    save_history=False,
    save_objectdb=False,
    automatic_soa=False,
    perform_doa=False,
    import_dynload_stdmods=False,
    extension_modules=[],
)
try:
    extraction = (ExtractVariable if is_variable else ExtractMethod)(
        project, project.get_file("snapshot.py"), position(request["start"]), position(request["end"])
    )
    changes = [change for change in extraction.get_changes(name).changes if isinstance(change, ChangeContents)]
    if len(changes) != 1:
        raise RuntimeError("Extraction must change exactly one snapshot document")
    result = changes[0].new_contents.replace(masked, declared, 1)
    if "\r\n" in source and "\n" not in source.replace("\r\n", ""):
        result = result.replace("\n", "\r\n")
    json.dump({"text": result}, sys.stdout)
finally:
    project.close()
`;
