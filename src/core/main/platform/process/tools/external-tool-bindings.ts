/** Admits an installed tool by its version, and notices when another file takes its place. */
import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import type { Environment } from '../environment.ts';
import { digestOf, digestOfState } from './executable-identity.ts';
import { TOOL_VERSION_TIMEOUT_MS } from '../limits.ts';
import type { ExecuteProcess } from '../process-execution.ts';

export interface ExternalToolSpec {
  readonly tool: string;
  readonly versionArgs: readonly string[];
  /** Its first group is the version; without one, all of the match. */
  readonly versionPattern: RegExp;
  readonly minimumMajor?: number;
}

export interface ExternalToolBinding {
  readonly tool: string;
  readonly realPath: string;
  readonly version: string;
  readonly digest: string;
  /** On macOS, of a signed program. */
  readonly team: string | null;
}

export type ExternalToolAnswer =
  | { readonly ok: true; readonly value: ExternalToolBinding }
  | {
      readonly ok: false;
      readonly code: `tool_${'not_installed' | 'signature_invalid' | 'version_unreadable' | 'version_unsupported' | 'binding_changed'}`;
    };

export interface ExternalToolPorts {
  /** The real path of the executable, or null. */
  readonly locate: (tool: string) => Promise<string | null>;
  readonly execute: ExecuteProcess;
  readonly searchEnvironment: () => Environment;
  readonly codesignTeam?: (realPath: string) => Promise<string | null>;
}

/**
 * Describes one state of a file by device, inode, size and times, without reading its content. The
 * bigint form gives the times in nanoseconds, so two quick writes are less likely to look alike.
 * Null stands for a missing path or one that is no regular file.
 */
async function stampOf(path: string): Promise<string | null> {
  const status = await stat(path, { bigint: true }).catch(() => null);
  return status?.isFile() ? [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(':') : null;
}

export class ExternalToolBindings {
  readonly #ports: ExternalToolPorts;
  /**
   * The latest binding for each specification, also one whose version is too low: asking again
   * then gives the same refusal without another run.
   */
  readonly #admitted = new Map<string, ExternalToolBinding>();
  /**
   * Keyed by the binding object itself, so an equal copy has no stamp here and is rechecked by its
   * digest.
   */
  readonly #stamps = new WeakMap<ExternalToolBinding, string>();

  constructor(ports: ExternalToolPorts) {
    this.#ports = ports;
  }

  /** The tool is run again only when its file has changed. */
  async ensure(spec: ExternalToolSpec): Promise<ExternalToolAnswer> {
    const realPath = await this.#ports.locate(spec.tool);
    const stamp = realPath === null ? null : await stampOf(realPath);
    if (realPath === null || stamp === null) return { ok: false, code: 'tool_not_installed' };
    // The pattern goes in as text, because JSON would turn every RegExp into an empty object.
    const key = JSON.stringify([spec.tool, spec.versionArgs, String(spec.versionPattern)]);
    const known = this.#admitted.get(key);
    const isKnown = known?.realPath === realPath && this.#stamps.get(known) === stamp;
    const answer: ExternalToolAnswer = isKnown ? { ok: true, value: known } : await this.#admit(spec, realPath, stamp);
    if (!answer.ok) return answer;
    this.#admitted.set(key, answer.value);
    // The first run of digits counts as the major version: "v16.4" gives 16, which fails a minimum
    // of 18. A version without digits counts as 0.
    const major = Number(/\d+/.exec(answer.value.version)?.[0] ?? 0);
    return major < (spec.minimumMajor ?? 0) ? { ok: false, code: 'tool_version_unsupported' } : answer;
  }

  /** For the last moment before a start. A file that was only touched is still the admitted one. */
  async recheck(binding: ExternalToolBinding): Promise<ExternalToolAnswer> {
    const stamp = await stampOf(binding.realPath);
    // Equal stamps spare reading the file. Otherwise its bytes are hashed anew, and a file that
    // cannot be read does not hold. The stored stamp stays as it was, so a touched file is hashed
    // at each recheck until `ensure` admits it again.
    const holds =
      stamp !== null &&
      (stamp === this.#stamps.get(binding) || (await digestOf(binding.realPath).catch(() => null)) === binding.digest);
    return holds ? { ok: true, value: binding } : { ok: false, code: 'tool_binding_changed' };
  }

  async #admit(spec: ExternalToolSpec, realPath: string, stamp: string): Promise<ExternalToolAnswer> {
    const { execute, searchEnvironment, codesignTeam } = this.#ports;
    // The signature is checked before the file is run for its version, so one found invalid is not
    // started here.
    const team = (await codesignTeam?.(realPath)) ?? null;
    if (team === 'invalid') return { ok: false, code: 'tool_signature_invalid' };
    const { code, stdout, stderr } = await execute(realPath, spec.versionArgs, {
      cwd: tmpdir(),
      env: { ...process.env, ...searchEnvironment() },
      timeoutMs: TOOL_VERSION_TIMEOUT_MS,
    });
    // Both streams are searched, as some tools print their version to stderr. The copied pattern
    // starts at index 0, whereas a shared one with the global flag would go on from its last
    // match.
    const match = new RegExp(spec.versionPattern).exec(`${stdout}\n${stderr}`.trim());
    if (code !== 0 || !match) return { ok: false, code: 'tool_version_unreadable' };
    const digest = await digestOfState(realPath, stamp).catch(() => null);
    // The stamp dates from before the run. Only if it still fits after hashing do version, team
    // and digest belong to the same file; one replaced midway is refused.
    if (digest === null || (await stampOf(realPath)) !== stamp) return { ok: false, code: 'tool_binding_changed' };
    const value = Object.freeze({ tool: spec.tool, realPath, version: match[1] ?? match[0], digest, team });
    this.#stamps.set(value, stamp);
    return { ok: true, value };
  }
}
