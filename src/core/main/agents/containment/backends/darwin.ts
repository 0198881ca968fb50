/*
 * Wraps a command in the macOS sandbox tool, with the rows written out as an inline profile.
 * Nothing is mounted here: the profile speaks of host paths, and the virtual names of the rows
 * play no part. Both the probe of the tool and the check of the program throw, so a refused
 * command is never built.
 */
import type { ContainedCommand } from '../../../platform/containment/contract.ts';
import type { ContainmentProbes, MountRow } from './contract.ts';
import { owningRow, refuseOutside } from './mount-table.ts';
import { DARWIN, probeTool } from './primitives.ts';

/** Programs look at the root folder itself when they start, and many open the null device. */
const SEATBELT_DEVICES = [
  '(allow file-read-data (literal "/"))',
  '(allow file-read* file-write-data (literal "/dev/null"))',
];

/** The profile of the system's sandbox tool, in which the last rule that matches decides. */
export function seatbeltProfile(rows: readonly MountRow[]): string {
  // Overlays lie inside the workspace, so their deny rule has to follow the write rule of the
  // folders; placed earlier, it would lose to it.
  const overlays = rows.filter(({ overlay }) => overlay);
  const folders = rows.filter(({ overlay }) => !overlay);
  return [
    '(version 1) (deny default) (deny network*) (deny mach-lookup) (deny ipc-posix-shm)',
    '(allow process-fork)',
    `(allow process-exec* ${subpaths(folders.filter(({ closure }) => closure))})`,
    `(allow file-read* ${subpaths(folders)})`,
    ...SEATBELT_DEVICES,
    `(allow file-write* ${subpaths(folders.filter(({ writable }) => writable))})`,
    ...(overlays.length === 0 ? [] : [`(deny file-write* ${subpaths(overlays)})`]),
  ].join(' ');
}

function subpaths(rows: readonly MountRow[]): string {
  return rows.map(({ host }) => `(subpath ${sbpl(host)})`).join(' ');
}

/**
 * Quotes and backslashes get a backslash, so a quote in a folder name can't end the string and add
 * rules to the profile.
 */
function sbpl(text: string): string {
  return `"${text.replaceAll(/["\\]/g, String.raw`\$&`)}"`;
}

export function encloseDarwin(
  probes: ContainmentProbes,
  { file, argv }: ContainedCommand,
  rows: readonly MountRow[],
): ContainedCommand {
  const tool = probeTool(probes, DARWIN);
  // The innermost row counts: a program in the workspace is refused although its folder can be
  // read.
  if (owningRow(rows, file, 'darwin')?.closure !== true) refuseOutside(file);
  return Object.freeze({
    file: tool.path,
    argv: Object.freeze(['-p', seatbeltProfile(rows), '--', file, ...argv]),
  });
}
