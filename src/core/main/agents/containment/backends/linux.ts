import type { ContainedCommand, Enclosure } from '../../../platform/containment/contract.ts';
import { CONTAINED_MEMORY_BYTES, CONTAINED_PROCESSES } from '../../../platform/containment/limits.ts';
import { containedVirtualPaths } from '../launch/virtual-paths.ts';
import type { ContainmentProbes, MountRow } from './contract.ts';
import { virtualPath } from './mount-table.ts';
import { BWRAP, probeTool, SCOPE } from './primitives.ts';

/** Each by its name: with "--unshare-all" alone, root could take the read-only folders in the workspace away. */
const UNSHARE =
  '--unshare-user --unshare-pid --unshare-net --unshare-ipc --unshare-uts --unshare-cgroup --disable-userns --cap-drop ALL';

/** The links let dynamic programs find their loader. `systemd-run` needs the variable; the program must not have it. */
const TREE =
  '--die-with-parent --new-session --unsetenv XDG_RUNTIME_DIR --proc /proc --dev /dev --symlink runtime/0 /usr --symlink usr/lib /lib --symlink usr/lib64 /lib64 --symlink usr/bin /bin';

const LABEL_RE = /^[A-Za-z\d][A-Za-z\d-]{0,99}$/;

export function containmentLabelIssue(label: string | undefined): string | null {
  return label === undefined || LABEL_RE.test(label) ? null : 'the label is not made of letters, digits and hyphens';
}

/** As the scope of a label stands in the control group of its processes. */
export function scopeName(label: string): string {
  return `${unitName(label)}.scope`;
}

function unitName(label: string): string {
  return `vorn-agent-${label}`;
}

function scopeProperties(): string[] {
  return [
    `--property=TasksMax=${CONTAINED_PROCESSES}`,
    `--property=MemoryMax=${CONTAINED_MEMORY_BYTES}`,
    '--property=MemorySwapMax=0',
  ];
}

export function encloseLinux(
  probes: ContainmentProbes,
  { file, argv }: ContainedCommand,
  rows: readonly MountRow[],
  { label }: Pick<Enclosure, 'label'>,
): ContainedCommand {
  const scope = probeTool(probes, SCOPE);
  const bwrap = probeTool(probes, BWRAP);
  // What lies inside the workspace must be mounted over it.
  const ordered = [...rows.filter(({ overlay }) => !overlay), ...rows.filter(({ overlay }) => overlay)];
  return Object.freeze({
    file: scope.path,
    argv: Object.freeze([
      '--user',
      '--scope',
      '--quiet',
      '--collect',
      ...(label === undefined ? [] : [`--unit=${unitName(label)}`]),
      ...scopeProperties(),
      '--',
      bwrap.path,
      ...UNSHARE.split(' '),
      ...TREE.split(' '),
      ...ordered.flatMap(({ writable, host, virtual }) => [writable ? '--bind' : '--ro-bind', host, virtual]),
      '--chdir',
      containedVirtualPaths('linux').workspace,
      '--',
      virtualPath(rows, file, 'linux'),
      ...argv,
    ]),
  });
}
