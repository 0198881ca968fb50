# Has zsh tell Vorn of its prompts, commands and folders. It leads zsh back to the person's own directory at once, so
# that all their files are read as ever.
# The requests are described in src/core/main/terminal/control/bridge/shell-fifos.ts.

if [[ ${VORN_USER_ZDOTDIR:-$HOME} == "$HOME" ]]; then unset ZDOTDIR; else ZDOTDIR=$VORN_USER_ZDOTDIR; fi
unset VORN_USER_ZDOTDIR

# The directory of the bridge's FIFOs; empty without a bridge.
typeset -g __vorn_bridge=
# The line entered at this prompt, and whether the mark for a missing line feed is left to us.
typeset -g __vorn_line= __vorn_owes_mark=
# The person's own function of that name.
typeset -g __vorn_precmd=
typeset -gi __vorn_requests=0 __vorn_status=0
# The "&& :" keeps a failed command's status for the person's hooks, and away from "set -e".
typeset -g __vorn_stand_in_hook='{ __vorn_stand_in && :; } >/dev/null 2>&1'
typeset -g __vorn_precmd_hook='{ __vorn_finish_keeping_status && :; } >/dev/null 2>&1'

# What zsh calls by itself stands in a group without output, so that "set -x" shows nothing of it. Only a DEBUG trap would
# be told of the group: where there is one, the bridge leaves.
__vorn_connect() {
  emulate -L zsh
  local endpoint=$VORN_CONTROL_ENDPOINT capability=$VORN_CONTROL_CAPABILITY directory=$VORN_CONTROL_POSIX
  local node=$VORN_CONTROL_NODE client=$VORN_CONTROL_CLIENT
  unset VORN_CONTROL_{ENDPOINT,CAPABILITY,GENERATION,POSIX,NODE,CLIENT}
  [[ -o interactive ]] && zmodload zsh/sched 2>/dev/null || return 0
  VORN_CONTROL_ENDPOINT=$endpoint VORN_CONTROL_CAPABILITY=$capability VORN_CONTROL_POSIX=$directory NODE_OPTIONS= \
    $node $client zsh || return 0
  __vorn_bridge=$directory
  sched +0 $__vorn_stand_in_hook
} >/dev/null 2>&1

# Tells the bridge and waits for its answer, for half a minute at most. A FIFO is opened both ways, which never waits;
# when the bridge has died, the host removes both.
__vorn_tell() {
  emulate -L zsh
  local requests=$__vorn_bridge/req replies=$__vorn_bridge/res id=$((++__vorn_requests)) answer
  if [[ -n $__vorn_bridge && -p $requests ]]; then
    # Ctrl+C may cut it short, which the next request makes up for.
    {
      builtin printf '%s\0' '' "R$id $1 $2" "D$PWD" "${@[3,-1]}"
      builtin printf '\0T'
      builtin trap
      builtin printf '\0E\0'
    } 1<>$requests || return 0
    repeat 150; do
      [[ -p $replies ]] || break
      while IFS= builtin read -r -t 0.2 answer; do
        [[ $answer == $id ]] && return 0
      done <>$replies
    done
  fi
  __vorn_bridge=
}

__vorn_tell_line() {
  emulate -L zsh -o extended_glob
  local line=${${__vorn_line%$'\n'}//$'\0'/} wish=
  if [[ -n $HISTORY_IGNORE && $line == ${~HISTORY_IGNORE} ]]; then wish=ignored; fi
  if [[ -o interactive_comments ]]; then
    __vorn_tell $1 $2 "C${line[1,8193]}" "X$wish"
  else
    __vorn_tell $1 $2 "C${line[1,8193]}" "X$wish" N
  fi
}

# The only hook that hears of a comment, and of a line that zsh can't read.
__vorn_entered() {
  {
    __vorn_line=${1-}
  } >/dev/null 2>&1
}

__vorn_command() {
  {
    local last=$?
    __vorn_line=${1:-${3:- }}
    __vorn_tell_line command $last
    if [[ -z $__vorn_bridge ]]; then __vorn_keep_hooks; fi
    # A file that is read again may empty the lists. Not after every command: a scheduled one would spoil $pipestatus.
    case ${3-} in ('source '* | '. '*) builtin sched +0 $__vorn_stand_in_hook ;; esac
    # zsh would print this mark before any hook, as if it were the command's output.
    if [[ -n $__vorn_bridge && -o prompt_sp && -o prompt_cr ]]; then
      __vorn_owes_mark=1
      unsetopt prompt_sp
    fi
  } >/dev/null 2>&1
}

__vorn_finish() {
  {
    local last=${1-$?}
    if [[ -n $__vorn_line ]]; then
      __vorn_tell_line finish $last
      __vorn_line=
    fi
    if [[ -n $__vorn_owes_mark && ! -o prompt_sp ]]; then
      setopt prompt_sp
      __vorn_mark_line_end
    fi
    __vorn_owes_mark=
    __vorn_status=$last
  } >/dev/null 2>&1
}

# A whole row of blanks wraps only when the cursor does not stand at the start of one.
__vorn_mark_line_end() {
  emulate -L zsh -o prompt_percent
  builtin print -nP -- "%$COLUMNS>>${PROMPT_EOL_MARK-%B%S%#%s%b}${(l:COLUMNS:)}%>>\r \r" >$TTY
}

__vorn_finish_keeping_status() {
  __vorn_finish
  return $__vorn_status
}

__vorn_prompt() {
  {
    __vorn_tell prompt $?
    __vorn_keep_hooks
  } >/dev/null 2>&1
}

# Scheduled, it runs right before the next prompt, whatever the person's files have done to the lists of hooks.
__vorn_stand_in() {
  local last=$?
  if [[ ${precmd_functions[*]-} == *__vorn_prompt* ]]; then return $last; fi
  __vorn_finish $last
  __vorn_tell prompt $last
  __vorn_keep_hooks
  return $last
}

# A command ends before the person's hooks print anything, and the prompt begins after them.
__vorn_keep_hooks() {
  emulate -L zsh
  typeset -ga precmd_functions preexec_functions zshaddhistory_functions
  if [[ -z $__vorn_bridge ]]; then
    precmd_functions=(${precmd_functions:#__vorn_*})
    preexec_functions=(${preexec_functions:#__vorn_*})
    zshaddhistory_functions=(${zshaddhistory_functions:#__vorn_*})
    if [[ ${functions[precmd]-} == *__vorn_finish* ]]; then functions[precmd]=$__vorn_precmd; fi
    return 0
  fi
  precmd_functions=(__vorn_finish ${precmd_functions:#__vorn_*} __vorn_prompt)
  preexec_functions=(${preexec_functions:#__vorn_*} __vorn_command)
  zshaddhistory_functions=(__vorn_entered ${zshaddhistory_functions:#__vorn_*})
  # A function of this very name runs before all in the list.
  if ((${+functions[precmd]})) && [[ $functions[precmd] != *(__vorn_finish|'builtin autoload -X')* ]]; then
    __vorn_precmd=$functions[precmd]
    functions[precmd]="$__vorn_precmd_hook; $functions[precmd]"
  fi
}

__vorn_connect

if [[ -r ${ZDOTDIR-$HOME}/.zshenv ]]; then . "${ZDOTDIR-$HOME}/.zshenv" || :; fi
