/** Confines a command by the means of this machine's operating system, and tells what those means are worth. */
import { type ContainmentConcern, OS_HELD } from '../../../platform/containment/concerns.ts';
import type { ContainmentBackend } from '../../../platform/containment/contract.ts';
import { digestOfRecord } from '../launch/profile.ts';
import {
  type BackendRow,
  type ContainmentProbes,
  type Fact,
  type Measurement,
  type Note,
  refuseEnclosure,
} from './contract.ts';
import { encloseDarwin } from './darwin.ts';
import { containmentLabelIssue, encloseLinux } from './linux.ts';
import { containmentMountTable } from './mount-table.ts';
import { BWRAP, DARWIN, kernelObject, measurePrimitive, SCOPE } from './primitives.ts';

/**
 * A primitive names the concerns it is needed for, and a concern falls as soon as one of its
 * primitives is missing. What stands in unheld is never proven on that platform, even with all
 * primitives present; its detail ends up in a note.
 */
const ROWS: readonly BackendRow[] = [
  {
    backendId: 'darwin-seatbelt',
    platform: 'darwin',
    primitives: [DARWIN],
    unheld: [
      { concern: 'detached-processes', detail: 'a process can leave the process group of its run' },
      { concern: 'resource-limits', detail: 'no limit covers all processes of a run together' },
    ],
    enclose: encloseDarwin,
  },
  {
    backendId: 'linux-bubblewrap',
    platform: 'linux',
    primitives: [
      SCOPE,
      BWRAP,
      kernelObject('user-namespace', 'filesystem-view'),
      kernelObject('net-namespace', 'network'),
      kernelObject('pid-namespace', 'process-tree', 'detached-processes'),
      kernelObject('cgroup-v2', 'process-tree', 'detached-processes', 'resource-limits'),
    ],
    unheld: [],
    enclose: encloseLinux,
  },
];

/**
 * Digits, a dot, then 1 to 120 characters without spaces: 6.1.0-18-amd64 and 23.5.0 pass, "a
 * build" and a bare 6 do not.
 */
const OS_BUILD_RE = /^\d+\.[\w.+~-]{1,120}$/;

/** Null on a platform without a sandbox. */
export function containmentBackendFor(platform: NodeJS.Platform, probes: ContainmentProbes): ContainmentBackend | null {
  const row = ROWS.find((candidate) => candidate.platform === platform);
  if (row === undefined) return null;
  const backend: ContainmentBackend = {
    backendId: row.backendId,
    platform,
    // Measures anew at each call, so the answer follows what the probes say now. The notes are
    // dropped here; the reasons for a lost concern come from measure itself.
    attest(osBuild) {
      if (!OS_BUILD_RE.test(osBuild)) return null;
      const { auditDigest, proves } = measure(row, probes, osBuild);
      return Object.freeze({ osBuild, auditDigest, proves });
    },
    enclose(command, enclosure) {
      // Checked before the mounts on both platforms, since the label becomes part of a unit name
      // on Linux. A bad label is therefore reported ahead of a bad path.
      const issue = containmentLabelIssue(enclosure.label);
      if (issue !== null) refuseEnclosure(issue);
      return row.enclose(probes, command, containmentMountTable(enclosure, platform), enclosure);
    },
  };
  // On Linux the folders have fixed names inside, and the backend has no view. On macOS a run sees
  // them under their real paths, which view hands out.
  if (platform !== 'darwin') return Object.freeze(backend);
  return Object.freeze({
    ...backend,
    view: ({ workspaceRoot, ephemeralHome, privateTemp }) => ({
      workspace: workspaceRoot,
      home: ephemeralHome,
      temp: privateTemp,
    }),
  } satisfies ContainmentBackend);
}

/**
 * Gathers a note for each thing that lowers the result instead of stopping at the first. For an
 * unreadable build it still returns a measurement, with nothing proven, where attest answers null.
 */
export function measure(row: BackendRow, probes: ContainmentProbes, osBuild: string): Measurement {
  const { backendId, platform, primitives, unheld } = row;
  const isReadable = OS_BUILD_RE.test(osBuild);
  const notes: Note[] = [];
  if (!isReadable) {
    const detail = `${osBuild} is not an OS build string`;
    notes.push({ code: 'containment_backend_os_build_unreadable', detail, concerns: OS_HELD });
  }
  const facts: Fact[] = [];
  const missing = new Set<string>();
  for (const spec of primitives) {
    // Either a fact, which goes into the digest, or a note for a primitive that is missing or too
    // old.
    const measured = measurePrimitive(spec, probes);
    if ('fact' in measured) {
      facts.push(measured.fact);
    } else {
      notes.push(measured.note);
      missing.add(spec.name);
    }
  }
  for (const { concern, detail } of unheld) {
    notes.push({ code: 'containment_backend_property_unheld', detail, concerns: [concern] });
  }
  // All primitives that name a concern must be there: without cgroup-v2, process-tree fails
  // although pid-namespace is present. The length check matters because a concern that no
  // primitive names would otherwise pass with nothing to back it.
  const isProven = (concern: ContainmentConcern): boolean => {
    const needed = primitives.filter((spec) => spec.proves.includes(concern));
    return needed.length > 0 && !needed.some(({ name }) => missing.has(name));
  };
  // Filtering OS_HELD keeps its order, so equal results give equal lists.
  const proves = OS_HELD.filter(
    (concern) => isReadable && !unheld.some((property) => property.concern === concern) && isProven(concern),
  );
  // The digest covers the facts and what they prove but not the notes, so a reworded detail leaves
  // it alone while a lost kernel object changes it. The OS build is part of it, so an update of
  // the system changes it too.
  return Object.freeze({
    backendId,
    platform,
    osBuild,
    auditDigest: digestOfRecord({ backendId, platform, osBuild, facts, proves }),
    proves: Object.freeze(proves),
    notes: Object.freeze(notes),
  });
}
