"""Runs inside the kernel, with `asked` and the notebook's `names`. Prints a NUL and then one page as JSON."""
import itertools
import json
import reprlib
import types

PAGE_ROWS = 100
PAGE_BYTES = 200 * 1024
COLUMNS = 50
CELL_CHARS = 200
HIDDEN = {"In", "Out", "exit", "quit", "get_ipython", "open"}


def shown(value):
    try:
        return (value if isinstance(value, str) else reprlib.repr(value))[:CELL_CHARS]
    except Exception:
        return "?"


def page(rows, total):
    kept, size = [], 0
    for row in itertools.islice(rows, PAGE_ROWS):
        size += len(json.dumps(row))
        if size > PAGE_BYTES:
            break
        kept.append(row)
    return {"rows": kept, "total": total, "next": offset + len(kept)}


def variables():
    own = sorted(
        name
        for name, value in names.items()
        if not name.startswith("_") and name not in HIDDEN and not isinstance(value, types.ModuleType)
    )
    rows = ({"name": shown(name), "type": shown(type(names[name]).__name__), "value": shown(names[name])} for name in own[offset:])
    return page(rows, len(own))


def table():
    if asked["name"] not in names:
        return {"code": "notebook_variable_unknown"}
    value = names[asked["name"]]
    if hasattr(value, "iloc") and hasattr(value, "columns"):
        columns, rows = list(value.columns), value.iloc[offset : offset + PAGE_ROWS].itertuples(index=False)
    elif isinstance(value, dict):
        columns, rows = ["key", "value"], itertools.islice(value.items(), offset, None)
    elif isinstance(value, (list, tuple, range)) or getattr(value, "ndim", 0) > 0:
        rows = value[offset : offset + PAGE_ROWS]
        rows = rows.tolist() if hasattr(rows, "tolist") else list(rows)
        if rows and all(isinstance(row, dict) for row in rows):
            columns = list(dict.fromkeys(key for row in rows for key in row))[:COLUMNS]
            rows = [[row.get(key) for key in columns] for row in rows]
        else:
            rows = [row if isinstance(row, (list, tuple)) else [row] for row in rows]
            columns = range(max(map(len, rows), default=0))
    else:
        return {"code": "notebook_variable_not_tabular"}
    cells = ([shown(cell) for cell in itertools.islice(row, COLUMNS)] for row in rows)
    return {"columns": [shown(column) for column in columns[:COLUMNS]], **page(cells, len(value))}


offset = asked["offset"]
print("\0" + json.dumps(variables() if asked["question"] == "variables" else table()), end="", flush=True)
