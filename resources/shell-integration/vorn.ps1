# Has PowerShell tell Vorn of its prompts, commands and folders. It opens the control channel itself and needs no
# bridge. The frames are described in src/core/main/terminal/control/protocol.ts.

$global:__Vorn = @{
    Endpoint = $env:VORN_CONTROL_ENDPOINT
    Capability = $env:VORN_CONTROL_CAPABILITY
    LoadsProfiles = $env:VORN_POWERSHELL_LOAD_PROFILES -eq '1'
    Pipe = $null
    SessionId = ''
    Sequence = 0
    RunningId = $null
    IsAtPrompt = $false
    Folder = $null
    LastError = $null
    Prompt = $null
    ReadLine = $null
}
Remove-Item Env:VORN_CONTROL_*, Env:VORN_POWERSHELL_LOAD_PROFILES -ErrorAction Ignore

function global:__Vorn-Write($Message) {
    $body = [Text.Encoding]::UTF8.GetBytes((ConvertTo-Json -InputObject $Message -Compress -Depth 4))
    $header = [BitConverter]::GetBytes([Net.IPAddress]::HostToNetworkOrder([int]$body.Length))
    [byte[]]$frame = $header + $body
    $global:__Vorn.Pipe.Write($frame, 0, $frame.Length)
    $global:__Vorn.Pipe.Flush()
}

function global:__Vorn-ReadBytes([int]$Count) {
    $bytes = New-Object byte[] $Count
    for ($at = 0; $at -lt $Count; $at += $read.Result) {
        $read = $global:__Vorn.Pipe.ReadAsync($bytes, $at, $Count - $at)
        if (-not $read.Wait(30000) -or $read.Result -eq 0) { throw 'The control channel has ended.' }
    }
    , $bytes
}

function global:__Vorn-Read {
    $length = [Net.IPAddress]::NetworkToHostOrder([BitConverter]::ToInt32((__Vorn-ReadBytes 4), 0))
    ConvertFrom-Json ([Text.Encoding]::UTF8.GetString((__Vorn-ReadBytes $length)))
}

function global:__Vorn-Send([string]$Kind, [hashtable]$Payload, [switch]$Barrier) {
    $state = $global:__Vorn
    $state.Sequence += 1
    $envelope = @{ protocol = 1; sessionId = $state.SessionId; sequence = $state.Sequence; kind = $Kind; payload = $Payload }
    if (-not $Barrier) { __Vorn-Write $envelope; return }
    $token = [Convert]::ToBase64String([Guid]::NewGuid().ToByteArray()).Substring(0, 22).Replace('+', '-').Replace('/', '_')
    $envelope.barrier = $token
    __Vorn-Write $envelope
    $null = __Vorn-Read
    [Console]::Write("$([char]27)]7717;$token$([char]7)")
    $null = __Vorn-Read
}

# An exchange that fails, or that Ctrl+C cuts short, leaves the channel in an unknown state: the shell goes on without.
function global:__Vorn-Try([scriptblock]$Exchange) {
    if (-not $global:__Vorn.Pipe) { return }
    $isDone = $false
    try { & $Exchange; $isDone = $true } catch { } finally {
        if (-not $isDone) { $global:__Vorn.Pipe.Dispose(); $global:__Vorn.Pipe = $null }
    }
}

function global:__Vorn-Prompt([bool]$Succeeded) {
    $state = $global:__Vorn
    if ($state.RunningId) {
        # The code of the last program counts only when no error of PowerShell's own came since.
        $hasOwnError = $global:Error.Count -gt 0 -and -not [object]::ReferenceEquals($global:Error[0], $state.LastError)
        $programCode = Get-Variable LASTEXITCODE -Scope Global -ValueOnly -ErrorAction Ignore
        $code = if ($Succeeded) { 0 } elseif ($programCode -and -not $hasOwnError) { [int]$programCode } else { 1 }
        __Vorn-Send 'command.finished' @{ commandId = $state.RunningId; exit = @{ kind = 'code'; code = $code } } -Barrier
        $state.RunningId = $null
    }
    $folder = $ExecutionContext.SessionState.Path.CurrentFileSystemLocation.ProviderPath
    if ($folder -cne $state.Folder -and $folder.Length -le 4096) {
        $state.Folder = $folder
        __Vorn-Send 'location.changed' @{ scheme = 'file'; authority = ''; path = $folder }
    }
    __Vorn-Send 'prompt.started' @{} -Barrier
    __Vorn-Send 'prompt.ready' @{} -Barrier
    $state.IsAtPrompt = $true
}

function global:__Vorn-Command([string]$Line) {
    $state = $global:__Vorn
    if (-not $state.IsAtPrompt) { __Vorn-Prompt $true }
    $decision, $reason = 'persist', 'default'
    if ($Line -match '^[ \t]') { $decision, $reason = 'private', 'leading-space' }
    if ($Line.Length -gt 8192) { $Line, $decision, $reason = '', 'skip', 'too-long' }
    __Vorn-Write @{ protocol = 1; sessionId = $state.SessionId; request = 'command.open' }
    $id = (__Vorn-Read).commandId
    __Vorn-Send 'command.accepted' @{ commandId = $id; command = $Line }
    __Vorn-Send 'history.decision' @{ commandId = $id; decision = $decision; reason = $reason }
    __Vorn-Send 'command.started' @{ commandId = $id } -Barrier
    $state.IsAtPrompt = $false
    $state.RunningId = $id
    $state.LastError = if ($global:Error.Count -gt 0) { $global:Error[0] } else { $null }
}

try {
    # Elsewhere the endpoint is a socket's path, which this class takes as it is.
    $global:__Vorn.Pipe = New-Object IO.Pipes.NamedPipeClientStream '.', ($global:__Vorn.Endpoint -replace '^\\\\\.\\pipe\\'), 'InOut', 'Asynchronous'
} catch { }
__Vorn-Try {
    $global:__Vorn.Pipe.Connect(5000)
    __Vorn-Write @{ protocols = @(1); shell = 'powershell'; features = @('history-decision', 'location'); capability = $global:__Vorn.Capability }
    $global:__Vorn.SessionId = (__Vorn-Read).sessionId
}
$global:__Vorn.Capability = $null

if ($global:__Vorn.LoadsProfiles) {
    foreach ($__VornProfile in $PROFILE.AllUsersAllHosts, $PROFILE.AllUsersCurrentHost, $PROFILE.CurrentUserAllHosts, $PROFILE.CurrentUserCurrentHost) {
        try { if (Test-Path -LiteralPath $__VornProfile) { . $__VornProfile } } catch { $Host.UI.WriteErrorLine("$_") }
    }
}

if ($global:__Vorn.Pipe) {
    $global:__Vorn.Prompt = $function:prompt
    function global:prompt {
        $succeeded = $?
        __Vorn-Try { __Vorn-Prompt $succeeded }
        # The person's prompt may ask whether the command failed.
        if (-not $succeeded) { Write-Error 'failed' -ErrorAction Ignore }
        & $global:__Vorn.Prompt
    }
    if (Test-Path Function:PSConsoleHostReadLine) {
        $global:__Vorn.ReadLine = $function:PSConsoleHostReadLine
        function global:PSConsoleHostReadLine {
            $line = & $global:__Vorn.ReadLine
            if (-not [string]::IsNullOrWhiteSpace($line)) { __Vorn-Try { __Vorn-Command $line } }
            $line
        }
    }
}
