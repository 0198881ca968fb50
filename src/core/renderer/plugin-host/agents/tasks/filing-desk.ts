import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import { AGENT_TASK_LIMITS } from '#contracts/plugin-api/agents/tasks/requests.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { refuseTaskIngress, AgentTaskRefusedError, type AgentTaskConsumer, type AgentTaskRecord } from './contract.ts';
import { AgentTaskDirectory, post } from './directory.ts';
import type { AgentTaskFilingOutcome } from './filings.ts';
import { agentTaskIngressRow, type AgentTaskIngressRow } from './ingress-rows.ts';

export interface PreparedAgentTaskContent {
  readonly content: unknown;
  /** For when the plugin does not take it. */
  dispose?(): unknown;
}

const contentBytes = (content: unknown): number =>
  utf8Length(typeof content === 'string' ? content : (JSON.stringify(content) ?? ''));

/** Hands what the workbench has for an agent to the one plugin that can take it. */
export class AgentTaskFilingDesk extends AgentTaskDirectory {
  /** The plugins that could take such a thing now. */
  eligible(rowId: string): AgentTaskConsumer[] {
    const row = agentTaskIngressRow(rowId);
    if (!row) return [];
    return this.consumers
      .all()
      .filter(
        ({ pluginId }) => this.consumers.isWatching(pluginId) && this.consumers.allows(pluginId, row.requiredOperation),
      );
  }

  /** The only one: the workbench never chooses between two. */
  selectedConsumer(rowId: string): AgentTaskConsumer {
    const [consumer, ...others] = this.eligible(rowId);
    if (!consumer) refuseTaskIngress('task_ingress_unavailable');
    return others.length > 0 ? refuseTaskIngress('task_ingress_ambiguous') : consumer;
  }

  /**
   * Settles when the plugin has taken it, or won't. It never rejects. `approve` asks the person, once there is a plugin
   * that could take it.
   */
  async file(rowId: string, content: unknown, approve?: () => Promise<boolean>): Promise<AgentTaskFilingOutcome> {
    return answered(async () => {
      const row = rowOf(rowId);
      assertFits(row, content);
      const consumer = this.selectedConsumer(rowId);
      if (approve) {
        if (!(await approve())) refuseTaskIngress('task_ingress_not_shared');
        if (this.selectedConsumer(rowId) !== consumer) refuseTaskIngress('task_ingress_consumer_changed');
      }
      return this.#fileFor(row, content, consumer);
    });
  }

  /** For content that is made for the very plugin that gets it. Rejects only when `prepare` does. */
  async filePrepared(
    rowId: string,
    prepare: (consumer: AgentTaskConsumer) => Promise<PreparedAgentTaskContent>,
  ): Promise<AgentTaskFilingOutcome> {
    let consumer: AgentTaskConsumer;
    try {
      rowOf(rowId);
      consumer = this.selectedConsumer(rowId);
    } catch (error) {
      return refusalOf(error);
    }
    const prepared = await prepare(consumer);
    let isTaken = false;
    try {
      const outcome = await answered(() => {
        const eligible = this.eligible(rowId);
        if (eligible.length !== 1 || eligible[0] !== consumer) refuseTaskIngress('task_ingress_consumer_changed');
        const row = rowOf(rowId);
        assertFits(row, prepared.content);
        return this.#fileFor(row, prepared.content, consumer);
      });
      isTaken = outcome.ok;
      return outcome;
    } finally {
      if (!isTaken) await prepared.dispose?.();
    }
  }

  #fileFor(row: AgentTaskIngressRow, content: unknown, consumer: AgentTaskConsumer): Promise<AgentTaskFilingOutcome> {
    const { id: rowId, contextKind: kind, ttlMs, trust = 'generated-evidence' } = row;
    let record: AgentTaskRecord;
    try {
      if (this.filings.size >= AGENT_TASK_LIMITS.ingressPerWindow) throw new Error('no room');
      const title = nativeEntityLabel(kind);
      this.makeRoom();
      record = this.tasks.create(consumer, kind, title, null, 'neutral-ingress', this.clock.now());
    } catch (error) {
      return refuseTaskIngress('task_ingress_capacity_exceeded', error);
    }
    const abandon = (code: string): void => {
      // First, so that the filer hears of this and not of the drop.
      this.filings.settle(filing.id, { ok: false, code });
      this.tryDrop(record, code);
    };
    const filing = this.filings.open(rowId, record, ttlMs, () => abandon('task_ingress_unclaimed'));
    const { revision } = record.authority.record;
    const event = { ingress: filing.id, task: record.ref!, revision, kind, trust, content };
    if (!post(consumer, { type: 'ingress', event })) abandon('task_ingress_unavailable');
    return filing.outcome;
  }
}

function rowOf(rowId: string): AgentTaskIngressRow {
  return agentTaskIngressRow(rowId) ?? refuseTaskIngress('task_ingress_unknown');
}

function assertFits(row: AgentTaskIngressRow, content: unknown): void {
  if (contentBytes(content) > row.contentBytes) refuseTaskIngress('task_ingress_payload_too_large');
}

function refusalOf(error: unknown): AgentTaskFilingOutcome {
  if (error instanceof AgentTaskRefusedError) return { ok: false, code: error.code };
  throw error;
}

async function answered(step: () => Promise<AgentTaskFilingOutcome>): Promise<AgentTaskFilingOutcome> {
  try {
    return await step();
  } catch (error) {
    return refusalOf(error);
  }
}
