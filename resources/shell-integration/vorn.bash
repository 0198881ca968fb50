# Has bash tell Vorn of its prompts, commands and folders. bash reads this file in place of ~/.bashrc.
# The requests are described in src/core/main/terminal/control/bridge/shell-fifos.ts.

# The directory of the bridge's FIFOs; empty without a bridge.
__vorn_bridge=
__vorn_requests=0
__vorn_login=${VORN_BASH_LOGIN-}
# The "&& :" keeps a failed command's status for the person's hooks, and away from "set -e".
__vorn_first_hook='__vorn_finish && :'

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

# Tells the bridge and waits for its answer, for half a minute at most. A FIFO is opened both ways, which never waits;
# when the bridge has died, the host removes both.
__vorn_tell() {
  local requests=$__vorn_bridge/req replies=$__vorn_bridge/res answer= piece tries=150
  # PS0 runs in a subshell, where counting is lost.
  local id=$BASHPID$((++__vorn_requests))
  if [[ -n $__vorn_bridge && -p $requests ]] && __vorn_request "$id $1 $2" 1<>"$requests"; then
    while ((tries > 0)) && [[ -p $replies ]]; do
      piece=
      if IFS= builtin read -r -t 0.2 piece <>"$replies"; then
        if [[ $answer$piece == "$id" ]]; then return 0; fi
        answer=
      else
        answer+=$piece tries=$((tries - 1))
      fi
    done
  fi
  __vorn_bridge=
} 2>/dev/null

__vorn_request() {
  builtin printf '\0R%s\0D%s\0H' "$1" "${PWD-}"
  HISTTIMEFORMAT= builtin history 1
  builtin printf '\0E\0'
}

__vorn_finish() {
  local status=$?
  __vorn_tell finish "$status"
  return "$status"
}

__vorn_prompt() {
  __vorn_tell prompt "$?"
  __vorn_keep_hooks
}

# The person may set PS0 and PROMPT_COMMAND anew at any time, most often by reading ~/.bashrc again.
__vorn_keep_hooks() {
  local hook='$(__vorn_tell command "$?")'
  local theirs=${PS0-}
  PS0=${theirs//"$hook"/}
  if [[ -n $__vorn_bridge ]] && builtin shopt -q promptvars; then PS0+=$hook; fi
  # An assignment changes the first element alone, which was meant for the one that now stands second.
  if ((${#PROMPT_COMMAND[@]} > 2)) && [[ ${PROMPT_COMMAND[0]-} != "$__vorn_first_hook" && ${PROMPT_COMMAND[*]:1} != *__vorn_finish* ]]; then
    PROMPT_COMMAND[1]=${PROMPT_COMMAND[0]//"$__vorn_first_hook"/"${PROMPT_COMMAND[1]}"}
    PROMPT_COMMAND[0]=$__vorn_first_hook
  fi
}

# A command ends before the person's hooks print anything, and the prompt begins after them.
__vorn_install() {
  [[ -n $__vorn_bridge ]] || return 0
  if ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] >= 501)); then
    PROMPT_COMMAND=("$__vorn_first_hook" "${PROMPT_COMMAND[@]:-:}" __vorn_prompt)
  else
    PROMPT_COMMAND=$__vorn_first_hook$'\n'${PROMPT_COMMAND-}$'\n'__vorn_prompt
  fi
  __vorn_keep_hooks
  # A shell started from this one has none of these functions.
  builtin export -n PS0 PROMPT_COMMAND
}

__vorn_connect

# Not in a function, where what the person's files declare would be local.
if [[ -z $__vorn_login ]]; then
  if [[ -r ~/.bashrc ]]; then . ~/.bashrc || :; fi
else
  if [[ -r /etc/profile ]]; then . /etc/profile || :; fi
  for __vorn_login in ~/.bash_profile ~/.bash_login ~/.profile; do
    if [[ -r $__vorn_login ]]; then
      . "$__vorn_login" || :
      break
    fi
  done
fi

__vorn_install
