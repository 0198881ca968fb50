/*
 * Finds out which sandbox tools and kernel objects this machine has, and keeps each answer as long
 * as the probes object lives. Tools are sought at fixed paths, not through PATH, and some are run
 * once to learn their version. Failures become null, false or an empty version instead of errors,
 * and the admission rules judge them later.
 */
import { execFileSync } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import type { ContainmentProbes, ToolReport } from './contract.ts';

const PRIMITIVE_PATHS: Readonly<Record<string, readonly string[]>> = {
  'sandbox-exec': ['/usr/bin/sandbox-exec'],
  'systemd-run': ['/usr/bin/systemd-run', '/bin/systemd-run'],
  bwrap: ['/usr/bin/bwrap', '/bin/bwrap'],
};

/**
 * A tool that is not listed here is never started, and its version stays empty.
 */
const VERSION_ARGUMENT: Readonly<Record<string, string>> = { 'systemd-run': '--version', bwrap: '--version' };
const VERSION_TIMEOUT_MS = 2000;

const LINUX_OBJECTS: Readonly<Record<string, string>> = {
  'user-namespace': '/proc/self/ns/user',
  'net-namespace': '/proc/self/ns/net',
  'pid-namespace': '/proc/self/ns/pid',
  'cgroup-v2': '/sys/fs/cgroup/cgroup.controllers',
};
const WINDOWS_OBJECTS: readonly string[] = ['job-object', 'restricted-token'];

/** Looks at this machine. What it found, or missed, it never looks for again. */
export function createContainmentProbes(platform: NodeJS.Platform = process.platform): ContainmentProbes {
  const tools = new Map<string, ToolReport | null>();
  const objects = new Map<string, boolean>();
  return {
    tool: (name) => tools.getOrInsertComputed(name, findTool),
    kernelObject: (name) => objects.getOrInsertComputed(name, () => hasKernelObject(name, platform)),
  };
}

function findTool(name: string): ToolReport | null {
  // The first path that can be executed wins. A name without listed paths counts as absent.
  const path = PRIMITIVE_PATHS[name]?.find(isExecutable);
  return path === undefined ? null : { path, version: versionOf(path, name) };
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The first line that the tool prints of itself; empty when it can't be had. */
export function versionOf(path: string, name: string): string {
  const argument = VERSION_ARGUMENT[name];
  if (argument === undefined) return '';
  try {
    // This blocks the thread for up to two seconds. SIGKILL can't be ignored by a tool that hangs,
    // and a timeout or a failing exit throws into the catch below.
    const output = execFileSync(path, [argument], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: VERSION_TIMEOUT_MS,
      killSignal: 'SIGKILL',
    });
    return output.split('\n', 1)[0]?.trim() ?? '';
  } catch {
    return '';
  }
}

export function hasKernelObject(name: string, platform: NodeJS.Platform): boolean {
  // On Windows the name alone decides, and nothing on the machine is looked at.
  if (platform === 'win32') return WINDOWS_OBJECTS.includes(name);
  // Elsewhere an object is present when its file exists, so an unknown name is absent.
  const path = LINUX_OBJECTS[name];
  return path !== undefined && existsSync(path);
}
