/*
 * Finds the one candidate file that a process or its descendants hold open on Windows. A single
 * PowerShell run gets the paths through an environment variable and prints JSON with two lists:
 * pairs of process and parent, and the users of each file in the order of the candidates. The
 * pairs become a map from which the tree below the root is built, and a file counts as held when
 * one of its users is in that tree. Both lists come from the same run. PowerShell may unwrap lists
 * of one element, so the reading code accepts both shapes.
 */
import { win32 } from 'node:path';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { onlyHeld, PROBE_TIMEOUT_MS } from './only-held.ts';
import { processTree } from '../../../../platform/process/descendants.ts';

/**
 * One MiB, counted in UTF-8 bytes and not in characters. Longer output is given up before it is
 * parsed.
 */
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** Asks the Restart Manager who uses each file, and lists every process with its parent. */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)
$json = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($env:VORN_HOLDER_FILES))
$files = @(ConvertFrom-Json -InputObject $json | ForEach-Object { $_ })
Add-Type -TypeDefinition @'
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;
using System.Text;

public static class FileUsers
{
    [StructLayout(LayoutKind.Sequential)]
    struct UniqueProcess
    {
        public int Id;
        public System.Runtime.InteropServices.ComTypes.FILETIME StartTime;
    }

    [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
    struct User
    {
        public UniqueProcess Process;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 256)] public string ApplicationName;
        [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 64)] public string ServiceName;
        public int ApplicationType;
        public uint Status;
        public uint SessionId;
        [MarshalAs(UnmanagedType.Bool)] public bool Restartable;
    }

    [DllImport("rstrtmgr.dll", CharSet = CharSet.Unicode)]
    static extern int RmStartSession(out uint session, int flags, StringBuilder key);
    [DllImport("rstrtmgr.dll")]
    static extern int RmEndSession(uint session);
    [DllImport("rstrtmgr.dll", CharSet = CharSet.Unicode)]
    static extern int RmRegisterResources(uint session, uint files, string[] names, uint processes, IntPtr ids, uint services, string[] serviceNames);
    [DllImport("rstrtmgr.dll")]
    static extern int RmGetList(uint session, out uint needed, ref uint count, [In, Out] User[] users, ref uint reasons);

    public static int[] Of(string file)
    {
        uint session;
        var key = new StringBuilder(Guid.NewGuid().ToString("N"), 64);
        if (RmStartSession(out session, 0, key) != 0) return new int[0];
        try
        {
            if (RmRegisterResources(session, 1, new[] { file }, 0, IntPtr.Zero, 0, null) != 0) return new int[0];
            uint needed, count = 0, reasons = 0;
            RmGetList(session, out needed, ref count, null, ref reasons);
            if (needed == 0) return new int[0];
            var users = new User[needed];
            count = needed;
            if (RmGetList(session, out needed, ref count, users, ref reasons) != 0) return new int[0];
            var ids = new List<int>();
            for (var index = 0; index < count; index++) ids.Add(users[index].Process.Id);
            return ids.ToArray();
        }
        finally
        {
            RmEndSession(session);
        }
    }
}
'@
$parents = @(Get-CimInstance -ClassName Win32_Process -Property ProcessId, ParentProcessId |
  ForEach-Object { , @([long]$_.ProcessId, [long]$_.ParentProcessId) })
$users = @($files | ForEach-Object { , @([FileUsers]::Of($_)) })
ConvertTo-Json -Compress -Depth 4 -InputObject @{ parents = $parents; users = $users }
`;

/**
 * Anything but an array counts as an empty list, so an answer without its members ends as null
 * instead of throwing.
 */
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export async function windowsHeld(
  execute: ExecuteProcess,
  rootPid: number,
  candidates: readonly string[],
): Promise<string | null> {
  // An empty SystemRoot falls back too, which ?? would not do. The win32 join keeps backslashes
  // even when this runs on another system.
  const root = process.env['SystemRoot'] || String.raw`C:\Windows`;
  const shell = win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  // Base64 keeps quotes and letters outside ASCII in a path away from the command line and the
  // script's text. The script decodes the same variable.
  const files = Buffer.from(JSON.stringify(candidates)).toString('base64');
  const { code, stdout } = await execute(shell, ['-NoProfile', '-NonInteractive', '-Command', SCRIPT], {
    timeoutMs: PROBE_TIMEOUT_MS,
    env: { ...process.env, VORN_HOLDER_FILES: files },
  });
  if (code !== 0 || Buffer.byteLength(stdout) > MAX_OUTPUT_BYTES) return null;
  const answer: unknown = JSON.parse(stdout);
  const { parents, users } = isRecord(answer) ? answer : {};
  // A list of one pair may come without its outer list.
  const ids = listOf(parents).flat().map(Number);
  // Maps a process to its parent. Flattened, [[0, 0], [6, 5]] reads as 0, 0, 6, 5 and a bare [6,
  // 5] as 6, 5, so an id stands at each even index with its parent right after it.
  const table = new Map<number, number>();
  // The bound leaves out a last id that has no parent after it.
  for (let index = 0; index + 1 < ids.length; index += 2) {
    const [pid, parent] = [ids[index]!, ids[index + 1]!];
    if (Number.isSafeInteger(pid) && Number.isSafeInteger(parent)) table.set(pid, parent);
  }
  const tree = processTree(rootPid, table);
  // The users of the file at that index. A lone user may come as a bare number: [7, 6] means that
  // 7 uses the first file and 6 the second. A missing entry becomes [undefined], which the null
  // check below passes over.
  const usersOf = (index: number): readonly unknown[] => {
    const entry = listOf(users)[index];
    return Array.isArray(entry) ? entry : [entry];
  };
  // The index ties a candidate to its users, so neither list may be reordered or filtered in
  // between. Null is ruled out first because Number(null) is 0, which could pass for a process id.
  // With root 5, the pair [6, 5] and users [7, 6], only the second file is held.
  return onlyHeld(candidates, (_path, index) => usersOf(index).some((id) => id != null && tree.has(Number(id))));
}
