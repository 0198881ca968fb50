# Has bash tell Vorn of its prompts, commands and folders. bash reads this file in place of ~/.bashrc.
# The requests are described in src/core/main/terminal/control/bridge/shell-fifos.ts.

# The directory of the bridge's FIFOs; empty without a bridge.
__vorn_bridge=
__vorn_login=${VORN_BASH_LOGIN-}

# Of all that bash can run at a prompt, "set -x" and the DEBUG trap meet neither a subshell nor the words of a loop. What
# stands in there is told to no one: not even to the file that the person gets their trace in.
__vorn_unseen='{BASH_XTRACEFD}>/dev/null >/dev/null 2>&1'
__vorn_command_hook="\$({ __vorn_tell command \"\$?\"; } $__vorn_unseen)"
# The subshell hands the command's status on to the person's hooks; behind "&&" it is away from "set -e". A CHLD trap
# speaks within the group, where nobody hears it. "set -v" prints both, which the host takes out of the output again.
__vorn_first_hook="{ ({ __vorn_tell finish \"\$?\"; } $__vorn_unseen) && for __vorn_ in; do :; done; } >/dev/null 2>&1"
__vorn_last_hook="{ for __vorn_ in \$({ __vorn_prompt \"\$?\"; } $__vorn_unseen && builtin echo 1); do __vorn_keep_hooks; done; } >/dev/null 2>&1"

__vorn_connect() {
  local endpoint=${VORN_CONTROL_ENDPOINT-} capability=${VORN_CONTROL_CAPABILITY-} directory=${VORN_CONTROL_POSIX-}
  local node=${VORN_CONTROL_NODE-} client=${VORN_CONTROL_CLIENT-}
  unset VORN_CONTROL_{ENDPOINT,CAPABILITY,GENERATION,POSIX,NODE,CLIENT} VORN_BASH_LOGIN
  # Older ones have no PS0.
  ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] >= 404)) || return 0
  if VORN_CONTROL_ENDPOINT=$endpoint VORN_CONTROL_CAPABILITY=$capability VORN_CONTROL_POSIX=$directory NODE_OPTIONS= \
    "$node" "$client" bash >/dev/null 2>&1; then
    __vorn_bridge=$directory
  fi
}

# Tells the bridge and waits for its answer, for half a minute at most. Runs in a subshell only. A FIFO is opened both
# ways, which never waits; when the bridge has died, the host removes both. The person's options and traps end here.
__vorn_tell() {
  builtin trap - DEBUG ERR RETURN
  builtin set +eufvxTE
  local requests=$__vorn_bridge/req replies=$__vorn_bridge/res answer= piece tries=150
  if [[ -n $__vorn_bridge && -p $requests ]] && __vorn_request "$BASHPID $1 $2" 1<>"$requests"; then
    while ((tries > 0)) && [[ -p $replies ]]; do
      piece=
      if IFS= builtin read -r -t 0.2 piece <>"$replies"; then
        if [[ $answer$piece == "$BASHPID" ]]; then break; fi
        answer=
      else
        answer+=$piece tries=$((tries - 1))
      fi
    done
  fi
  return "$2"
}

__vorn_request() {
  builtin printf '\0R%s\0D%s\0H' "$1" "${PWD-}"
  HISTTIMEFORMAT= builtin history 1
  if [[ -z ${HISTIGNORE-} && ${HISTCONTROL-} == *ignore@(dups|both)* && -o history ]]; then builtin printf '\0O'; fi
  builtin printf '\0E\0'
}

# Such a trap is run for each subshell, and before a command nothing can hide that.
__vorn_is_counted() {
  [[ $(builtin trap -p CHLD) == *"' "?(SIG)CHLD ]]
}

# Succeeds when the hooks must be put back, or taken away.
__vorn_prompt() {
  if __vorn_is_counted; then
    __vorn_tell locked 0
    return 0
  fi
  __vorn_tell prompt "$1"
  if builtin shopt -q promptvars; then
    [[ ${PS0-} != *"$__vorn_command_hook" ]] && return 0
  else
    [[ ${PS0-} == *"$__vorn_command_hook"* ]] && return 0
  fi
  __vorn_is_displaced
}

# An assignment changes the first element alone, which was meant for the one that now stands second.
__vorn_is_displaced() {
  ((${#PROMPT_COMMAND[@]} > 2)) && [[ ${PROMPT_COMMAND[0]-} != "$__vorn_first_hook" && ${PROMPT_COMMAND[*]:1} != *'__vorn_tell finish'* ]]
}

# The person may set PS0 and PROMPT_COMMAND anew at any time, most often by reading ~/.bashrc again.
__vorn_keep_hooks() {
  PS0=${PS0-}
  PS0=${PS0//"$__vorn_command_hook"/}
  if __vorn_is_counted; then
    PROMPT_COMMAND=("${PROMPT_COMMAND[@]//"$__vorn_first_hook"/}")
    PROMPT_COMMAND=("${PROMPT_COMMAND[@]//"$__vorn_last_hook"/}")
    return 0
  fi
  if builtin shopt -q promptvars; then PS0+=$__vorn_command_hook; fi
  if __vorn_is_displaced; then
    PROMPT_COMMAND[1]=${PROMPT_COMMAND[0]//"$__vorn_first_hook"/"${PROMPT_COMMAND[1]}"}
    PROMPT_COMMAND[0]=$__vorn_first_hook
  fi
}

# A command ends before the person's hooks print anything, and the prompt begins after them.
__vorn_install() {
  [[ -n $__vorn_bridge ]] || return 0
  if __vorn_is_counted || ! (PS0= PROMPT_COMMAND= && builtin shopt -q promptvars) 2>/dev/null; then
    (__vorn_tell locked 0)
    return 0
  fi
  if ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] >= 501)); then
    PROMPT_COMMAND=("$__vorn_first_hook" "${PROMPT_COMMAND[@]:-}" "$__vorn_last_hook")
  else
    PROMPT_COMMAND=$__vorn_first_hook$'\n'${PROMPT_COMMAND-}$'\n'$__vorn_last_hook
  fi
  __vorn_keep_hooks
  # A shell started from this one has none of these functions.
  builtin export -n PS0 PROMPT_COMMAND
}

__vorn_connect

# Not in a function, where what the person's files declare would be local. In one group, since they may begin a trace or
# have each line printed as it is read.
{
  if [[ -z $__vorn_login ]]; then
    if [[ -r ~/.bashrc ]]; then . ~/.bashrc || :; fi
  else
    if [[ -r /etc/profile ]]; then . /etc/profile || :; fi
    for __vorn_login in ~/.bash_profile ~/.bash_login ~/.profile; do
      if [[ -r $__vorn_login ]]; then
        . "$__vorn_login" || :
        { break; } >/dev/null 2>&1
      fi
    done
  fi
  { __vorn_install; } >/dev/null 2>&1
}
