import { supportsDebugFeature } from '#contracts/shared/debug/features.ts';
import type { DebugSessionState, DebugStackFrame } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { textOf } from '../answers.ts';
import type { ExceptionPresentation, InlineValue } from '../contract.ts';
import { INLINE_VALUE_LIMITS } from '../limits.ts';
import type { DebugFeaturePorts } from './contract.ts';

/** The inline values and the exception of the selected frame, read once for each stop. */
export class StopPresentation {
  readonly #ports: DebugFeaturePorts;
  readonly #previousValues = new Map<string, string>();
  #identity = '';
  /** An answer that was asked for under an older one is dropped. */
  generation = 0;
  inlineValues: readonly InlineValue[] = [];
  exception: ExceptionPresentation | undefined;

  constructor(ports: DebugFeaturePorts) {
    this.#ports = ports;
  }

  invalidate(): void {
    this.generation += 1;
    this.#identity = '';
    this.inlineValues = [];
    this.exception = undefined;
  }

  /** The next refresh reads the same stop again; until then its values stay. */
  forgetIdentity(): void {
    this.#identity = '';
  }

  /** `onNewStop` runs before anything is read. It never rejects. */
  async refresh(onNewStop: (sessionId: string) => Promise<void>): Promise<void> {
    const ports = this.#ports;
    const session = ports.session();
    const frame = ports.frame();
    if (session?.status !== 'stopped' || !frame) {
      if (this.inlineValues.length > 0 || this.exception) this.invalidate();
      return;
    }
    const { sessionId } = session;
    const identity = [sessionId, frame.id, session.stoppedReason, frame.line].join(':');
    if (identity === this.#identity) return;
    this.#identity = identity;
    const generation = ++this.generation;
    const isCurrent = (): boolean =>
      generation === this.generation && ports.frame()?.id === frame.id && ports.session()?.sessionId === sessionId;

    await onNewStop(sessionId);
    const values = await this.#readValues(sessionId, frame, isCurrent);
    if (!isCurrent()) return;
    this.inlineValues = values;
    const exception = await this.#readException(session, frame);
    if (!isCurrent()) return;
    this.exception = exception;
    ports.changed();
  }

  async #readValues(sessionId: string, frame: DebugStackFrame, isCurrent: () => boolean): Promise<InlineValue[]> {
    const scopes = await this.#ports.scopes(sessionId, frame.id).catch(() => []);
    if (!isCurrent()) return [];
    const lists = await Promise.all(
      scopes
        .filter(({ expensive }) => !expensive)
        .slice(0, INLINE_VALUE_LIMITS.scopes)
        .map(({ variablesReference }) => this.#ports.variables(sessionId, variablesReference).catch(() => [])),
    );
    if (!isCurrent()) return [];
    const values: InlineValue[] = [];
    const names = new Set<string>();
    // When a stop is read again, what its step changed stays marked.
    const marked = new Set(this.inlineValues.filter(({ changed }) => changed).map(({ name }) => name));
    for (const { name, value } of lists.flatMap((list) => list.slice(0, INLINE_VALUE_LIMITS.variables))) {
      // Scopes come from the inside out, so a later variable of the same name is hidden at this place.
      if (names.has(name)) continue;
      names.add(name);
      if (value.length > INLINE_VALUE_LIMITS.chars || /[\r\n]/.test(value)) continue;
      const changed = this.#remember([sessionId, frame.name, name].join(':'), value) || marked.has(name);
      values.push({ name, value, changed });
    }
    return values;
  }

  /** Answers whether the value was another one before. */
  #remember(key: string, value: string): boolean {
    const values = this.#previousValues;
    const previous = values.get(key);
    values.set(key, value);
    if (values.size > INLINE_VALUE_LIMITS.remembered) values.delete(values.keys().next().value ?? key);
    return previous !== undefined && previous !== value;
  }

  async #readException(
    { sessionId, stoppedReason, capabilities }: DebugSessionState,
    { filePath, line }: DebugStackFrame,
  ): Promise<ExceptionPresentation | undefined> {
    if (stoppedReason !== 'exception' || filePath === undefined) return undefined;
    if (!supportsDebugFeature(capabilities, 'exceptionInfo')) return undefined;
    const args = { threadId: this.#ports.threadId() ?? 0 };
    const answer = await this.#ports.request(sessionId, { method: 'exceptionInfo', args }).catch(() => undefined);
    if (!answer) return undefined;
    return {
      filePath,
      line,
      title: textOf(answer['exceptionId']) || t('debug.exception'),
      description: textOf(answer['description']),
      details: JSON.stringify(answer['details'] ?? {}, null, 2),
    };
  }
}
