#!/bin/sh
# js-debug ends a program with this: terminateProcess.sh PID SIGNAL_NUMBER signals the process and all its descendants.
# The tree is read once and before any signal, since the children of an ended process get another parent.
case $1 in '' | *[!0-9]* | 0 | 1) exit 2 ;; esac

parents() {
  if [ -r /proc/self/status ]; then
    cat /proc/[0-9]*/status 2>/dev/null | awk '$1 == "Pid:" { id = $2 } $1 == "PPid:" { print id, $2 }'
  else
    ps -A -o pid= -o ppid=
  fi
}

tree=$(parents | awk -v root="$1" '
  function list(id,    child) {
    print id
    for (child in parent) if (parent[child] == id) list(child)
  }
  { parent[$1] = $2 }
  END { list(root) }')

kill "-$2" $tree 2>/dev/null
exit 0
