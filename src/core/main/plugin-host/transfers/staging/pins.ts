/*
 * Keeps each sidecar program in a folder named after the hash of its pin, holding the script and
 * the pin itself. Writing starts from a running process, and a folder is used only after both
 * files have been read and hashed again. Beside this, connection snapshots are remembered per
 * process, in memory alone. Folders stay until a sweep is given a set of references that lacks
 * them.
 */
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import type { ServiceRecord } from '../../runtime/sidecars/contract.ts';
import { MAX_SCRIPT_BYTES } from '../../runtime/sidecars/limits.ts';
import type { RemoteStagingConnection, RemoteStagingPinStore } from './contract.ts';
import { MAX_PIN_BYTES } from './limits.ts';
import { artifactIdOf, canonicalPinText, type CleanupArtifactPin, isCleanupArtifactPin, pinOfLaunch } from './pin.ts';

export interface CleanupArtifact {
  readonly artifact: string;
  readonly pin: CleanupArtifactPin;
  readonly scriptPath: string;
}

const PIN_FILE = 'pin.json';

/** Keeps the programs of sidecars that have staged something: an update may replace them before that is settled. */
export class RemoteStagingPins implements RemoteStagingPinStore<CleanupArtifact> {
  readonly #directory: string;
  readonly #processes: () => ReadonlyMap<string, ServiceRecord> | undefined;
  /**
   * Process id, then connection id, to the latest snapshot.
   */
  readonly #connections = new Map<string, Map<string, RemoteStagingConnection>>();

  constructor(directory: string, processes: () => ReadonlyMap<string, ServiceRecord> | undefined) {
    this.#directory = directory;
    this.#processes = processes;
  }

  pinFor(generation: string): string | undefined {
    const record = this.#processes()?.get(generation);
    const pin = record && pinOfLaunch(record);
    if (!pin) return undefined;
    const artifact = artifactIdOf(pin);
    // A whole copy is reused before the original is read, so the original may already have been
    // replaced by then.
    if (this.verify(artifact)) return artifact;
    const script = readRegularFileBoundedSync(record.command, MAX_SCRIPT_BYTES);
    // The file may have changed since the process started. Only the bytes that were launched are
    // kept.
    if (hash('sha256', script) !== pin.entryDigest) return undefined;
    const folder = path.join(this.#directory, artifact);
    // Clears a folder that failed the check, such as one whose writing broke off before the pin.
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // The pin comes last: without it the folder counts as none.
    atomicWriteTextFileSync(this.#scriptPath(artifact, pin), script.toString(), { mode: 0o400 });
    atomicWriteTextFileSync(path.join(folder, PIN_FILE), canonicalPinText(pin), { mode: 0o400 });
    // Reading back also catches a script that is not valid UTF-8: the conversion to text alters
    // its bytes, the hash differs, and no artifact is answered.
    return this.verify(artifact) ? artifact : undefined;
  }

  verify(artifact: string): boolean {
    return this.open(artifact) !== undefined;
  }

  open(artifact: string): CleanupArtifact | undefined {
    try {
      const stored = readRegularFileBoundedSync(path.join(this.#directory, artifact, PIN_FILE), MAX_PIN_BYTES);
      const pin: unknown = JSON.parse(stored.toString());
      // The folder name must equal the hash of the pin, so an edited variable is noticed even when
      // the script is intact.
      if (!isCleanupArtifactPin(pin) || artifactIdOf(pin) !== artifact) return undefined;
      const scriptPath = this.#scriptPath(artifact, pin);
      const isWhole = hash('sha256', readRegularFileBoundedSync(scriptPath, MAX_SCRIPT_BYTES)) === pin.entryDigest;
      return isWhole ? { artifact, pin, scriptPath } : undefined;
    } catch {
      return undefined;
    }
  }

  connectionFor(generation: string, connId: string): RemoteStagingConnection | undefined {
    return this.#connections.get(generation)?.get(connId);
  }

  noteConnection(generation: string, connId: string, snapshot: RemoteStagingConnection): void {
    // Entries of ended processes are dropped here, whenever a new connection is noted, which keeps
    // the map from growing with each restart.
    for (const known of this.#connections.keys()) if (!this.isLive(known)) this.#connections.delete(known);
    const own = this.#connections.get(generation) ?? new Map();
    this.#connections.set(generation, own.set(connId, snapshot));
  }

  /**
   * False as well while there is no process map.
   */
  isLive(generation: string): boolean {
    return this.#processes()?.has(generation) ?? false;
  }

  sweep(referenced: ReadonlySet<string>): void {
    if (!existsSync(this.#directory)) return;
    for (const name of readdirSync(this.#directory)) {
      // Goes by name alone: whatever else lies in the directory is deleted too, and an empty set
      // clears it completely.
      if (!referenced.has(name)) rmSync(path.join(this.#directory, name), { recursive: true, force: true });
    }
  }

  #scriptPath(artifact: string, { extension }: CleanupArtifactPin): string {
    return path.join(this.#directory, artifact, `sidecar${extension}`);
  }
}
