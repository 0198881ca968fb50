# Has fish tell Vorn of its prompts, commands and folders. fish reads this file after the person's own.
# The requests are described in src/core/main/terminal/control/bridge/shell-fifos.ts.

# The directory of the bridge's FIFOs; empty without a bridge.
set -g __vorn_bridge ''
set -g __vorn_requests 0

function __vorn_connect
    set -l node $VORN_CONTROL_NODE
    set -l client $VORN_CONTROL_CLIENT
    set -l endpoint $VORN_CONTROL_ENDPOINT
    set -l capability $VORN_CONTROL_CAPABILITY
    set -l directory $VORN_CONTROL_POSIX
    for name in VORN_CONTROL_{ENDPOINT,CAPABILITY,GENERATION,POSIX,NODE,CLIENT}
        set -eg $name
    end
    test -x "$node"; or return
    set -lx VORN_CONTROL_ENDPOINT $endpoint
    set -lx VORN_CONTROL_CAPABILITY $capability
    set -lx VORN_CONTROL_POSIX $directory
    set -lx NODE_OPTIONS ''
    $node $client fish >/dev/null 2>&1; and set -g __vorn_bridge $directory
end

# Tells the bridge and waits for its answer. fish can open a FIFO only in a way that waits for the other side; when the
# bridge has died the host stands in for that, and so ends the wait.
function __vorn_tell --argument-names verb last
    test -n "$__vorn_bridge"; or return 0
    set -g __vorn_requests (math $__vorn_requests + 1)
    if test -p $__vorn_bridge/req
        printf '%s\0' '' "R$__vorn_requests $verb $last" "D$PWD" $argv[3..-1] E 2>/dev/null >$__vorn_bridge/req
    end
    if test -p $__vorn_bridge/res
        while read -l answer
            test "$answer" = $__vorn_requests; and return 0
        end <$__vorn_bridge/res
    end
    set -g __vorn_bridge ''
end

function __vorn_command --on-event fish_preexec
    set -l last $status
    set -l wish ''
    if test -n "$fish_private_mode"; or begin; set -q fish_history; and test -z "$fish_history"; end
        set wish private
    end
    set -l line (string sub --length 8193 -- "$argv[1]" | string collect)
    __vorn_tell command $last "C$line" "X$wish"
end

function __vorn_finish --on-event fish_postexec
    __vorn_tell finish $status
end

# After Ctrl+C fish draws a new prompt without the event for one.
function __vorn_prompt --on-event fish_prompt --on-event fish_cancel
    __vorn_tell prompt $status
end

__vorn_connect
functions --erase __vorn_connect
