/** The session options of an agent, by which its model, effort and permission mode are chosen. */
import { agentModelCatalogue, type ReportedModel } from '#contracts/shared/ai-tasks/model-catalogue.ts';
import { agentPermissionCatalogue, type AgentPermissionCatalogue } from '#contracts/shared/ai-tasks/permissions.ts';
import type { AgentModelCatalogue } from '#contracts/shared/ai-tasks/session-models.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ProviderRecord, TurnSelection } from '../contract.ts';
import { identifierIn, isProviderIdentifier, recordIn } from '../records.ts';

/**
 * The field names are those of the protocol's parameters, so the session can spread a change
 * straight into a `session/set_config_option` request.
 */
export interface OptionChange {
  readonly configId: string;
  readonly value: string;
}

/**
 * What is remembered of the model or the effort option from one `read` to the next; `take` fills
 * it.
 */
interface Choice {
  /** Null while the agent has no such option. */
  optionId: string | null;
  /**
   * Outlives a reply that leaves the value out, as `take` then keeps the earlier one.
   */
  current: string | null;
  /** The first one known: what the agent starts with. */
  initial: string | null;
}

/**
 * What is no list counts as empty and entries that are no records are dropped, so a malformed
 * reply gives fewer rows instead of an exception.
 */
const recordsIn = (value: unknown): ProviderRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** Values may stand in groups. */
const valuesOf = (option: ProviderRecord | undefined): ProviderRecord[] =>
  recordsIn(option?.['options']).flatMap((value) =>
    Array.isArray(value['options']) ? recordsIn(value['options']) : [value],
  );

export class AcpOptions {
  readonly #model: Choice = { optionId: null, current: null, initial: null };
  readonly #effort: Choice = { optionId: null, current: null, initial: null };
  permissions: AgentPermissionCatalogue | null = null;

  /** Answers the model catalogue, when the agent tells of any model. */
  read(result: ProviderRecord): AgentModelCatalogue | null {
    const options = recordsIn(result['configOptions']);
    // An option without a usable id or a list of values is passed over. Of several in one category
    // the first wins.
    const find = (category: string): ProviderRecord | undefined =>
      options.find(
        (option) =>
          option['category'] === category && isProviderIdentifier(option['id']) && Array.isArray(option['options']),
      );
    const [model, effort, permission] = [find('model'), find('thought_level'), find('permissions')];
    // Nothing is kept from an earlier read here: without such an option this is null again, and
    // `changesFor` asks for no change of permission.
    this.permissions = permission ? permissionsOf(permission) : null;
    take(this.#model, model);
    take(this.#effort, effort);
    // The agent has one list of efforts, so every model row gets the same.
    const efforts = valuesOf(effort).map(({ value }) => value);
    // Without a model option the reply's plain list of models serves. There is then no option id,
    // and `changesFor` throws for a named model other than the current one.
    const rows = model
      ? valuesOf(model).map(({ value, name, description }): ReportedModel => ({
          id: value,
          label: name,
          description,
          efforts,
        }))
      : recordsIn(recordIn(result, 'models')?.['availableModels']).map(
          ({ modelId, name, description }): ReportedModel => ({ id: modelId, label: name, description, efforts }),
        );
    const current =
      this.#model.current === null ? undefined : { model: this.#model.current, effort: this.#effort.current };
    return agentModelCatalogue(rows, model !== undefined, current);
  }

  /** What has to be set before a turn with that selection, in this order. */
  changesFor({ permissionMode, model, effort }: TurnSelection): OptionChange[] {
    const changes: OptionChange[] = [];
    if (permissionMode !== undefined && this.permissions && permissionMode !== this.permissions.current)
      changes.push({ configId: this.permissions.id, value: permissionMode });
    // 'default' goes back to what the agent started with and doesn't keep an earlier turn's
    // choice. If it started with A and a turn chose B, 'default' now gives a change to A. A null
    // effort works likewise, while an undefined one leaves the effort alone.
    const wantedModel = model === undefined || model === 'default' ? this.#model.initial : model;
    const wantedEffort = effort === null ? this.#effort.initial : effort;
    // The comparison comes before the check of the option id, so an agent without the option is
    // refused only when something would really have to change.
    const add = ({ optionId, current }: Choice, wanted: string | null | undefined, refusal: string): void => {
      if (wanted == null || wanted === current) return;
      if (optionId === null) throw new Error(refusal);
      changes.push({ configId: optionId, value: wanted });
    };
    add(this.#model, wantedModel, 'agent_session_model_unswitchable');
    add(this.#effort, wantedEffort, 'agent_session_effort_unswitchable');
    return changes;
  }
}

function take(choice: Choice, option: ProviderRecord | undefined): void {
  choice.optionId = identifierIn(option, 'id');
  choice.current = identifierIn(option, 'currentValue') ?? choice.current;
  // Set once only: after reads of 'a' and then 'b', `current` is 'b' and `initial` still 'a'.
  choice.initial ??= choice.current;
}

function permissionsOf(option: ProviderRecord): AgentPermissionCatalogue | null {
  return agentPermissionCatalogue({
    id: option['id'],
    name: option['name'],
    current: option['currentValue'] ?? null,
    options: valuesOf(option).map(({ value, name, description = null }) => ({
      value,
      label: name,
      description,
      allowed: true,
    })),
  });
}
