/** The Python programs that take a recording's steps, in the form that `DebugRecordingArtifacts` reads. */

const STEP_WRITER = `
import os, sys

LIMITS = SETTINGS["limits"]
ROOT = os.path.join(SETTINGS["root"], "")
steps_file = open(SETTINGS["stepsFile"], "a", encoding="ascii", buffering=1)
written = {"steps": 0, "bytes": 0}


def is_project_file(path):
    return os.path.isabs(path) and os.path.realpath(path).startswith(ROOT) and "site-packages" not in path


def write_step(stack, variables):
    """Answers whether there was room for it."""
    line = json.dumps({
        "stack": stack[:LIMITS["frames"]],
        "variables": [{"name": name, "value": value[:LIMITS["valueChars"]]} for name, value in variables],
    })
    written["steps"] += 1
    written["bytes"] += len(line)
    if written["steps"] > LIMITS["steps"] or written["bytes"] > LIMITS["bytes"]:
        return False
    steps_file.write(line + "\\n")
    return True


def write_end():
    steps_file.write('{"complete": true}\\n')
`;

/** Runs in the place of the program, and runs it under the interpreter's monitoring. */
export const PYTHON_RECORDER = `${STEP_WRITER}
import atexit, itertools, runpy, threading

SHOWN_ITEMS = 16
# The interpreter takes __file__ away when the main thread ends, and other threads may go on.
OWN_FILE = __file__
monitoring = sys.monitoring
lock = threading.Lock()
process_id = os.getpid()


def shown(value, depth=0):
    """Never runs the program's own code, which might change what is being recorded."""
    kind = type(value)
    if kind in (str, bytes):
        return repr(value[:LIMITS["valueChars"]])
    if value is None or kind in (bool, float, complex) or (kind is int and value.bit_length() < 1024):
        return repr(value)
    if depth > 1 or kind not in (list, tuple, set, dict):
        return "<%s>" % kind.__name__
    members = list(itertools.islice(value.items() if kind is dict else value, SHOWN_ITEMS))
    if kind is dict:
        items = ["%s: %s" % (shown(key, depth + 1), shown(item, depth + 1)) for key, item in members]
    else:
        items = [shown(item, depth + 1) for item in members]
    brackets = "[]" if kind is list else "()" if kind is tuple else "{}"
    return brackets[0] + ", ".join(items + ["..."] * (len(value) > SHOWN_ITEMS)) + brackets[1]


def on_line(code, line):
    if os.getpid() != process_id or code.co_filename == OWN_FILE or not is_project_file(code.co_filename):
        return monitoring.DISABLE
    frame = sys._getframe(1)
    named = [(str(name), value) for name, value in list(frame.f_locals.items()) if not str(name).startswith("__")]
    variables = [(name, shown(value)) for name, value in named[:LIMITS["variables"]]]
    stack = []
    while frame and len(stack) < LIMITS["frames"]:
        path = frame.f_code.co_filename
        if path != OWN_FILE and is_project_file(path):
            stack.append({"name": frame.f_code.co_name, "filePath": path, "line": frame.f_lineno or 0})
        frame = frame.f_back
    with lock:
        if not write_step(stack, variables):
            os._exit(0)


tool = next(number for number in (4, 3, 2, 1) if monitoring.get_tool(number) is None)
monitoring.use_tool_id(tool, "vorn")
monitoring.register_callback(tool, monitoring.events.LINE, on_line)
atexit.register(lambda: os.getpid() == process_id and write_end())
program = os.path.abspath(SETTINGS["program"])
sys.argv[0] = program
sys.path.insert(0, os.path.dirname(program))
monitoring.set_events(tool, monitoring.events.LINE)
runpy.run_path(program, run_name="__main__")
`;

/** Runs inside the GDB that replays a trace, and steps through the project's lines from "main" on. */
export const GDB_RECORDER = `${STEP_WRITER}
import gdb


def place_of(frame):
    found = frame.find_sal()
    path = found.symtab.fullname() if found.symtab else ""
    return {"name": frame.name() or "", "filePath": path, "line": found.line or 0}


def stack_of(frame):
    stack = []
    while frame and len(stack) < LIMITS["frames"]:
        stack.append(place_of(frame))
        frame = frame.older()
    return stack


def variables_of(frame):
    variables = {}
    block = frame.block()
    while block and not block.is_static:
        for symbol in block:
            if (symbol.is_variable or symbol.is_argument) and len(variables) < LIMITS["variables"]:
                try:
                    variables.setdefault(symbol.name, str(symbol.value(frame)))
                except gdb.error:
                    pass
        block = block.superblock
    return variables.items()


def follow():
    gdb.execute("tbreak main", to_string=True)
    gdb.execute("continue", to_string=True)
    while gdb.selected_inferior().threads():
        frame = gdb.newest_frame()
        stack = stack_of(frame)
        if is_project_file(stack[0]["filePath"]):
            if not write_step(stack, variables_of(frame)):
                return
            gdb.execute("step", to_string=True)
        elif any(is_project_file(place["filePath"]) for place in stack):
            gdb.execute("finish", to_string=True)
        else:
            break
        if ending:
            break
    write_end()


ending = []
gdb.events.stop.connect(lambda event: isinstance(event, gdb.SignalEvent) and ending.append(event))
gdb.execute("set print elements %d" % LIMITS["valueChars"])
follow()
`;
