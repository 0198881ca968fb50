/** What the project's team knows of earlier failures like the present one. */
import { DEBUG_KNOWLEDGE_CONTRACT, knowledgeArgs } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { distinct, listOf, shape, text, type Tested } from '#contracts/shared/records/shapes.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import type { DebugModel } from '../../../model/developer/debug/debug-model.ts';

/**
 * Measured on the finished JSON text of a signature. A longer one is refused, not cut.
 */
const MAX_SIGNATURE_BYTES = 2048;
const MAX_CITATIONS = 16;
const CITATION_BYTES = 65_536;

export interface DebugKnowledgeDraft {
  readonly schemaVersion: 1;
  readonly projectId: string;
  readonly signature: string;
  readonly symptom: string;
  readonly cause: string;
  readonly fix: string;
  readonly taskId: string;
}

const isCitation = shape({
  id: text(1, 256),
  revision: text(1, 256),
  title: text(0, 8192),
  cause: text(0, 8192),
  fix: text(0, 8192),
});
export type DebugKnowledgeCitation = Tested<typeof isCitation>;
const areCitations = distinct(listOf(isCitation, 0, MAX_CITATIONS), ({ id }) => id);

/**
 * The size is checked first, against the byte limit that the contract sets for a `capture`
 * request. `knowledgeArgs` then takes the draft as the one item of an argument list.
 */
export function isDebugKnowledgeDraft(value: unknown): value is DebugKnowledgeDraft {
  return (
    validateAgentActionGraph(value, DEBUG_KNOWLEDGE_CONTRACT.operations['capture']!.limits.requestBytes) &&
    knowledgeArgs('knowledge', 'capture', [value])
  );
}

/** The team's knowledge service, as a project has it. Its answers are not checked yet. */
export interface DebugKnowledgeService {
  recall(query: {
    readonly schemaVersion: 1;
    readonly projectId: string;
    readonly signature: string;
  }): Promise<unknown>;
  capture(draft: DebugKnowledgeDraft): Promise<unknown>;
}

export interface DebugKnowledgePorts {
  service(): DebugKnowledgeService | null;
  projectId(): string | null;
  /** Lets the person change the draft; nothing when they don't want it kept. */
  preview(draft: DebugKnowledgeDraft): Promise<DebugKnowledgeDraft | null | undefined>;
}

export class IdeDebugKnowledge {
  readonly #ports: DebugKnowledgePorts;
  #citations: readonly DebugKnowledgeCitation[] = [];
  /**
   * Raised by a newly presented stop and by `invalidate`, so that an answer which arrives late can
   * be told from one that is still wanted.
   */
  #generation = 0;
  #stop = '';

  constructor(ports: DebugKnowledgePorts) {
    this.#ports = ports;
  }

  get available(): boolean {
    return this.#ports.service() !== null;
  }

  /** Of the presented stop. */
  get citations(): readonly DebugKnowledgeCitation[] {
    return this.#citations;
  }

  /** Answers whether there are other citations to show. A stop that was presented is not asked about again. */
  async presentStop(stopIdentity: string, signature: string): Promise<boolean> {
    // As JSON the two parts keep their border: 'a' with 'bc' and 'ab' with 'c' give different
    // keys, though both would join to 'abc'.
    const key = JSON.stringify([stopIdentity, signature]);
    if (key === this.#stop) return false;
    // Set before the wait, so that a second call for the same stop returns at once while the first
    // is still under way. It also stays when `recall` throws: the same stop is asked about again
    // only after `invalidate` or another stop.
    this.#stop = key;
    // Emptied before the wait, or the citations of the former stop would show beside the new one.
    this.#citations = [];
    const generation = ++this.#generation;
    const found = await this.recall(signature);
    // Suppose stop A took generation 1 and stop B then took 2. The answer for A finds 1 against 2
    // and is dropped, whichever of the two comes first.
    if (generation !== this.#generation || key !== this.#stop) return false;
    this.#citations = found;
    return true;
  }

  /**
   * Forgetting the key lets the same stop be presented again, and the raised generation discards a
   * recall that is still waiting.
   */
  invalidate(): void {
    this.#generation += 1;
    this.#stop = '';
    this.#citations = [];
  }

  async recall(signature: string): Promise<readonly DebugKnowledgeCitation[]> {
    const { service, projectId, isSame } = this.#binding();
    if (!service || projectId === null) return [];
    const answer = await service.recall({ schemaVersion: 1, projectId, signature });
    // The project or the service changed during the wait, so the answer belongs to the former one.
    // It is dropped before it is even checked.
    if (!isSame()) return [];
    // An answer that is too large or has another form is an error, not an empty result.
    // `presentStop` passes the error on to its caller.
    if (!validateAgentActionGraph(answer, CITATION_BYTES) || !areCitations(answer)) {
      throw new Error('Invalid knowledge recall response');
    }
    return answer;
  }

  /** Null when nothing was kept. */
  async capture(draft: DebugKnowledgeDraft): Promise<DebugKnowledgeCitation | null> {
    const { service, projectId, isSame } = this.#binding();
    if (!service || draft.projectId !== projectId || !isDebugKnowledgeDraft(draft)) return null;
    const confirmed = await this.#ports.preview(draft);
    if (!confirmed) return null;
    // The preview waits for a person, and the draft may come back altered. So the binding, the
    // form and the project are all checked again before anything is sent.
    if (!isSame() || !isDebugKnowledgeDraft(confirmed) || confirmed.projectId !== projectId) {
      throw new Error('The knowledge project or provider changed');
    }
    const answer = await service.capture(confirmed);
    if (!validateAgentActionGraph(answer, CITATION_BYTES) || !isCitation(answer)) {
      throw new Error('Invalid knowledge capture response');
    }
    return answer;
  }

  /**
   * Remembers the service and the project as they are before a wait. `isSame` compares the service
   * by identity, so a port that builds a new object on each call would look like a change of
   * provider.
   */
  #binding() {
    const [service, projectId] = [this.#ports.service(), this.#ports.projectId()];
    const isSame = (): boolean => this.#ports.service() === service && this.#ports.projectId() === projectId;
    return { service, projectId, isSame };
  }
}

export interface DebugKnowledgeStop {
  readonly identity: string;
  readonly signature: string;
}

/** By what the team recognises a stop on an exception; null for any other stop, and for one that says too much. */
export function captureDebugKnowledgeStop(
  debug: Pick<DebugModel, 'stopIdentity' | 'features' | 'state'>,
  projectId: string,
  documentRevision: string,
): DebugKnowledgeStop | null {
  const stop = debug.stopIdentity(projectId, documentRevision);
  const { exception } = debug.features;
  // A stop may still carry details of an exception, so the reason for stopping has to say
  // `exception` too.
  if (!stop || !exception || debug.state?.stoppedReason !== 'exception') return null;
  const { title, filePath, line } = exception;
  const origin = {
    projectId: stop.projectId,
    identity: stop.sessionId,
    revision: String(stop.stopRevision),
    frameId: String(stop.frameId),
    documents: filePath ? [{ uri: filePath, revision: stop.documentRevision }] : [],
  };
  const source = captureIdeRuntimeSource('debug.stop', origin, { exception: title, file: filePath, line });
  // A signature made of cut data could be the same for two different exceptions.
  if (!source || source.truncated) return null;
  const signature = JSON.stringify(source.data);
  // The limit counts bytes, not characters: 1,000 characters of three bytes each make 3,000 and
  // are refused. The identity is made of the whole stop, the signature of the captured data.
  return utf8Length(signature) > MAX_SIGNATURE_BYTES ? null : { identity: JSON.stringify(stop), signature };
}
