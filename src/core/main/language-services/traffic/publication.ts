/*
 * Passes one server's lists of diagnostics on, cleaned in slices so that a long list does not
 * block the process. `begin` claims a file with a row, `submit` checks the limits, cleans the list
 * and publishes it, and `abandon` frees the file and its share of the pending bytes. A row counts
 * only while the map still holds that very object under its file's comparable path. Bound to a
 * connection, one publication serves pushed and pulled lists alike, so each can replace the other.
 */
import type { LspDiagnosticsEvent } from '#contracts/shared/lsp/records.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import {
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { ImmediateChannel } from '../../platform/immediate-channel.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import {
  DIAGNOSTICS_PER_SLICE,
  MAX_DIAGNOSTICS_PER_FILE,
  MAX_PENDING_DIAGNOSTIC_BYTES,
  MAX_PENDING_DIAGNOSTIC_LISTS,
} from '../limits.ts';
import { localizeMarkdownDiagnostic } from '../markdown/link-diagnostics.ts';
import { withoutFailedDownloads } from '../servers/schemas.ts';
import {
  diagnosticCapabilityForServer,
  publishDegraded,
  type DiagnosticCapability,
  type ProviderTrafficContext,
} from './context.ts';
import { sanitizeDiagnosticSteps, type DiagnosticTransform } from './sanitize.ts';

/** Whose findings for which file. */
export interface DiagnosticSubject {
  readonly filePath: string;
  readonly serverId: string;
  readonly capability?: DiagnosticCapability;
}

export interface PublicationPorts {
  readonly current: () => boolean;
  /**
   * Asked when a row begins and again just before its list is published, because ownership can
   * change in between.
   */
  readonly owns: (subject: DiagnosticSubject) => boolean;
  readonly publish: (event: LspDiagnosticsEvent) => void;
  readonly transform?: DiagnosticTransform | undefined;
  readonly failed: (error: Error) => void;
}

/** One list on its way to the window. */
export interface PublicationRow {
  readonly subject: DiagnosticSubject;
  /**
   * In milliseconds on the clock of `Date.now()`.
   */
  readonly deadline: number;
  readonly isWanted: () => boolean;
  /**
   * Stays 0 until the list is submitted, so a row that ends earlier takes nothing off the total.
   */
  bytes: number;
  /** Called when the row ends before its list has come. */
  cancel?: () => void;
}

/**
 * The diagnostics of one server on their way to the window. A newer list for a file ends the older
 * one, so a server that repeats itself costs one event, and an old list never lands after a new one.
 */
export class ProviderDiagnosticPublication {
  readonly #ports: PublicationPorts;
  readonly #rows = new Map<string, PublicationRow>();
  /**
   * Also holds the work of rows that have already ended, since that stops only at its next check;
   * `dispose` waits for it.
   */
  readonly #running = new Set<Promise<void>>();
  /**
   * The sum of `bytes` over the rows in the map. Each change to one needs the same change to the
   * other.
   */
  #bytes = 0;
  #isDisposed = false;

  constructor(ports: PublicationPorts) {
    this.#ports = ports;
  }

  /** Nothing when this server may not publish for the file. */
  begin(subject: DiagnosticSubject, deadline: number, isWanted: () => boolean): PublicationRow | undefined {
    // A refusal comes before `retire`, so it leaves an older row for the file untouched.
    if (this.#isDisposed || !this.#ports.current() || !this.#ports.owns(subject)) return undefined;
    this.retire(subject.filePath);
    const row = { subject, deadline, isWanted, bytes: 0 };
    this.#rows.set(comparableFsPath(subject.filePath), row);
    return row;
  }

  /**
   * Asked again after every wait, since a newer list, a changed text, a disabled server or the
   * deadline can each end the row meanwhile.
   */
  isCurrent(row: PublicationRow): boolean {
    return this.#isOpen(row) && Date.now() < row.deadline && row.isWanted() && this.#ports.current();
  }

  /** Publishes the list and ends the row. `bytes` is the size of the frame that carried it. Never rejects. */
  submit(row: PublicationRow, items: unknown, bytes: number): Promise<void> {
    // The last callback can name `running` because it runs only after the promise has been
    // assigned. A failure is reported first, then the row is given up.
    const running = this.#publish(row, items, bytes)
      .catch((error: unknown) => this.#ports.failed(error as Error))
      .finally(() => {
        this.abandon(row);
        this.#running.delete(running);
      });
    this.#running.add(running);
    return running;
  }

  abandon(row: PublicationRow): void {
    // Makes a second call harmless. Without it the bytes would be taken off twice, and a late call
    // for an old row would delete the newer one under the same key.
    if (!this.#isOpen(row)) return;
    this.#rows.delete(comparableFsPath(row.subject.filePath));
    this.#bytes -= row.bytes;
    // Comes after the removal, so a pull that is cancelled here finds its row no longer current
    // and does not ask again.
    row.cancel?.();
  }

  /** Ends whatever is under way for a file. */
  retire(filePath: string): void {
    const row = this.#rows.get(comparableFsPath(filePath));
    if (row) this.abandon(row);
  }

  async dispose(): Promise<void> {
    // Set first, so no new row can begin while the old ones are ended and waited for.
    this.#isDisposed = true;
    for (const row of this.#rows.values()) this.abandon(row);
    await Promise.all(this.#running);
  }

  #isOpen(row: PublicationRow): boolean {
    return this.#rows.get(comparableFsPath(row.subject.filePath)) === row;
  }

  async #publish(row: PublicationRow, items: unknown, bytes: number): Promise<void> {
    if (!this.#isOpen(row)) return;
    // The row takes on its bytes before the check, so that `abandon` gives them back when the
    // check throws. With a limit of 100 and 80 pending, a list of 20 passes, while one of 30 makes
    // 110, fails, and leaves 80 again.
    row.bytes = bytes;
    this.#bytes += bytes;
    if (this.#bytes > MAX_PENDING_DIAGNOSTIC_BYTES || this.#rows.size > MAX_PENDING_DIAGNOSTIC_LISTS)
      throw new Error('Language server sends more diagnostics than can be shown');
    // The cut comes before cleaning, so entries that are dropped later count towards the maximum
    // too.
    const first = Array.isArray(items) ? items.slice(0, MAX_DIAGNOSTICS_PER_FILE) : [];
    const task = new CooperativeTask(DIAGNOSTICS_PER_SLICE, ImmediateChannel);
    // Lists that came in the same read replace this one before any work is spent on it.
    await task.pause();
    // A row that was replaced during the pause gets an empty list to clean, which costs nothing.
    const steps = sanitizeDiagnosticSteps(this.#isOpen(row) ? first : [], this.#ports.transform);
    const diagnostics = await runSteps(steps, task, () => this.isCurrent(row));
    // An empty array is truthy, so a file without findings is published as well.
    if (diagnostics && this.isCurrent(row) && this.#ports.owns(row.subject))
      this.#ports.publish({ ...row.subject, diagnostics });
  }
}

export function diagnosticSubject({ config }: ProviderTrafficContext, filePath: string): DiagnosticSubject {
  const capability = diagnosticCapabilityForServer(config);
  return { filePath, serverId: config.id, ...(capability && { capability }) };
}

export function diagnosticPublication(
  context: ProviderTrafficContext,
  fail: (error: Error) => void,
): ProviderDiagnosticPublication {
  return new ProviderDiagnosticPublication({
    current: context.isCurrent,
    // A server without a diagnostic capability competes with no other and may publish for any
    // file.
    owns: ({ filePath, capability }) => !capability || context.ownsDiagnosticCapability(filePath, capability),
    publish: (event) => context.options.onDiagnostics?.(event),
    transform: transformFor(context),
    failed(error) {
      // A throw while publishing the state must not keep `fail` from being called.
      try {
        publishDegraded(context, { detail: error.message });
      } catch (failure) {
        console.error('[lsp] the state of a server could not be published', failure);
      }
      fail(error);
    },
  });
}

function transformFor({ config: { id }, rootPath }: ProviderTrafficContext): DiagnosticTransform | undefined {
  if (id === MARKDOWN_LANGUAGE_SERVER_ID) return (diagnostic) => localizeMarkdownDiagnostic(diagnostic, rootPath);
  return id === JSON_LANGUAGE_SERVER_ID || id === YAML_LANGUAGE_SERVER_ID ? withoutFailedDownloads : undefined;
}

/**
 * The keys are held weakly, so an entry goes with its connection and needs no unbinding.
 */
const boundPublications = new WeakMap<object, ProviderDiagnosticPublication>();

export function bindProviderDiagnostics(connection: object, publication: ProviderDiagnosticPublication): void {
  boundPublications.set(connection, publication);
}

export function providerDiagnosticsFor(connection: object): ProviderDiagnosticPublication | undefined {
  return boundPublications.get(connection);
}

export function retireProviderDiagnostics(connection: object, filePath: string): void {
  boundPublications.get(connection)?.retire(filePath);
}
