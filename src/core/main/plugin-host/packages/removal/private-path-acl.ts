/** Elsewhere a path is private by its mode. On Windows it is by its access list, which one fixed script reads and sets. */
import { spawnSync } from 'node:child_process';
import { lstatSync } from 'node:fs';
import path from 'node:path';
import { ACL_OUTPUT_BYTES, ACL_TIMEOUT_MS } from './limits.ts';

/** Private: owned by this user, inheriting nothing, and open to nobody else. The path never becomes part of the text. */
const ACL_SCRIPT = [
  "$ErrorActionPreference = 'Stop'",
  '$item = Get-Item -Force -LiteralPath $env:VORN_PRIVATE_PATH_TARGET',
  '$user = [Security.Principal.WindowsIdentity]::GetCurrent().User',
  '$sid = [Security.Principal.SecurityIdentifier]',
  "if ($env:VORN_PRIVATE_PATH_REPAIR -eq '1') { " +
    [
      '$list = if ($item.PSIsContainer) { [Security.AccessControl.DirectorySecurity]::new() } else { [Security.AccessControl.FileSecurity]::new() }',
      "$inherit = if ($item.PSIsContainer) { 'ContainerInherit, ObjectInherit' } else { 'None' }",
      '$list.SetOwner($user)',
      '$list.SetAccessRuleProtection($true, $false)',
      "$list.AddAccessRule([Security.AccessControl.FileSystemAccessRule]::new($user, 'FullControl', $inherit, 'None', 'Allow'))",
      '$item.SetAccessControl($list)',
    ].join('; ') +
    ' }',
  '$found = $item.GetAccessControl()',
  '$rules = @($found.GetAccessRules($true, $true, $sid))',
  "$foreign = @($rules | Where-Object { $_.AccessControlType -eq 'Allow' -and $_.IdentityReference -ne $user })",
  'if ($found.GetOwner($sid) -ne $user -or -not $found.AreAccessRulesProtected -or $rules.Count -eq 0 -or $foreign.Count -gt 0) { exit 1 }',
  "[Console]::Out.Write('OK')",
].join('; ');

/**
 * What the check needs to know of its host. `process` fits this shape and is the default, while a
 * test can pass another platform and environment.
 */
export interface AclSystem {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
}

export function verifyPrivatePathAcl(target: string, system: AclSystem = process): boolean {
  return windowsAcl(target, false, system);
}

/** Answers whether the path is private afterwards. */
export function restrictPrivatePathAcl(target: string, system: AclSystem = process): boolean {
  return windowsAcl(target, true, system);
}

function windowsAcl(target: string, repair: boolean, { platform, env }: AclSystem): boolean {
  // Off Windows the answer is true without a look at the path, so there it says nothing about the
  // path's mode or even its existence.
  if (platform !== 'win32') return true;
  try {
    if (!path.isAbsolute(target)) return false;
    const found = lstatSync(target);
    // `lstatSync` does not follow a link, so a link is neither a directory nor a file here and is
    // refused. A file with a second hard link is refused too, because its content can be reached
    // under another name.
    if (!found.isDirectory() && !(found.isFile() && found.nlink === 1)) return false;
    // With repair set to '1' the script first replaces the owner and the access list. The check
    // after that runs in both cases, so a repair reports what it finds and not what it tried.
    const run = spawnSync(windowsTool(env), ['-NoProfile', '-NonInteractive', '-Command', ACL_SCRIPT], {
      env: { ...env, VORN_PRIVATE_PATH_TARGET: target, VORN_PRIVATE_PATH_REPAIR: repair ? '1' : '0' },
      windowsHide: true,
      timeout: ACL_TIMEOUT_MS,
      maxBuffer: ACL_OUTPUT_BYTES,
      encoding: 'utf8',
    });
    // A timeout or too much output shows up as an error or a signal. The output must match
    // exactly: "OK" followed by a newline is a no.
    return !run.error && run.signal === null && run.status === 0 && run.stdout === 'OK';
  } catch {
    // A missing path or a missing tool ends here as "not private", so callers get an answer and no
    // exception.
    return false;
  }
}

function windowsTool(env: NodeJS.ProcessEnv): string {
  // Built as a full path, so the search path has no say in which program runs.
  const tool = path.join(env['SystemRoot'] ?? 'C:\\Windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  if (!lstatSync(tool).isFile()) throw new Error('private_path_acl_unavailable');
  return tool;
}
