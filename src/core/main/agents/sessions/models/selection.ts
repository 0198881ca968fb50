/** Which model, effort and permission mode a turn may ask for, and what a session's record keeps of a tool's models. */
import { SESSION_RECORD_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { agentPermissionAccepts } from '#contracts/shared/ai-tasks/permissions.ts';
import {
  AGENT_IMAGE_MEDIA_TYPES,
  validateAgentModelCatalogue,
  type AgentImageCapabilities,
  type AgentModelCatalogue,
  type AgentSessionSelection,
} from '#contracts/shared/ai-tasks/session-models.ts';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import type { AgentSessionBinding } from '../contract.ts';

type Choice = Pick<AgentSessionSelection, 'model' | 'effort'>;
type Declared = Pick<AgentSessionBinding, 'models' | 'efforts'>;

/** The id by which a turn leaves the choice to the tool. */
const OWN_CHOICE = 'default';
export const NO_IMAGES: AgentImageCapabilities = Object.freeze({ images: false, imageMediaTypes: Object.freeze([]) });

export function agentCatalogueModels({ models }: AgentModelCatalogue): string[] {
  return models.map(({ id }) => id);
}

export function agentCatalogueEfforts({ models }: AgentModelCatalogue): string[] {
  return [...new Set(models.flatMap(({ efforts }) => efforts))];
}

export function agentCatalogueAccepts(catalogue: AgentModelCatalogue, { model, effort }: Choice): boolean {
  const row = catalogue.models.find(({ id }) => id === model);
  if (!row && model !== OWN_CHOICE) return false;
  return effort === null || (row?.efforts ?? agentCatalogueEfforts(catalogue)).includes(effort);
}

/** What a newly reported catalogue changes of a record. The selected model stays declared, also when it is gone. */
export function sessionModelCataloguePatch(
  { selection, modelImageCapabilities = {} }: Pick<AgentSessionRecord, 'selection' | 'modelImageCapabilities'>,
  catalogue: AgentModelCatalogue,
): Pick<AgentSessionRecord, 'modelCatalogue' | 'models' | 'efforts' | 'modelImageCapabilities'> {
  if (!validateAgentModelCatalogue(catalogue)) throw new Error('agent_session_model_catalogue_invalid');
  const { model, effort } = selection;
  const models = [...new Set([...agentCatalogueModels(catalogue), model])].slice(0, LIMITS.models);
  const efforts = [...agentCatalogueEfforts(catalogue), ...(effort === null ? [] : [effort])];
  return {
    modelCatalogue: catalogue,
    models,
    efforts: [...new Set(efforts)].slice(0, LIMITS.efforts),
    modelImageCapabilities: Object.fromEntries(
      Object.entries(modelImageCapabilities).filter(([id]) => models.includes(id)),
    ),
  };
}

function usableCapabilities(reported: AgentImageCapabilities | undefined): AgentImageCapabilities {
  const types = reported?.images ? [...new Set(reported.imageMediaTypes)] : [];
  const areKnown = types.every((type) => AGENT_IMAGE_MEDIA_TYPES.includes(type));
  return types.length > 0 && areKnown ? { images: true, imageMediaTypes: types } : NO_IMAGES;
}

/** `reported` is by model id. */
export function sessionImageCapabilitiesPatch(
  { models, selection }: Pick<AgentSessionRecord, 'models' | 'selection'>,
  reported: Readonly<Record<string, AgentImageCapabilities>>,
): Required<Pick<AgentSessionRecord, 'modelImageCapabilities' | 'imageCapabilities'>> {
  const byModel = new Map(
    models.map((id) => [id, usableCapabilities(Object.hasOwn(reported, id) ? reported[id] : undefined)]),
  );
  return {
    modelImageCapabilities: Object.fromEntries(byModel),
    imageCapabilities: byModel.get(selection.model) ?? NO_IMAGES,
  };
}

/** Whether a tool's profile declares this model and effort. A permission mode is not allowed here. */
export function validateAgentSessionSelection({ models, efforts }: Declared, value: unknown): value is Choice {
  if (!isRecord(value) || !hasExactKeys(value, ['model', 'effort'])) return false;
  const { model, effort } = value;
  const isEffort = effort === null || (typeof effort === 'string' && efforts.includes(effort));
  return typeof model === 'string' && models.includes(model) && isEffort;
}

/** Throws a code for what the session can't be asked. Once the tool has told its models, its profile's don't matter. */
export function assertSessionSelection(
  binding: Declared,
  selection: AgentSessionSelection,
  record: Pick<AgentSessionRecord, 'modelCatalogue' | 'permissionCatalogue'> | null,
): void {
  if (!agentPermissionAccepts(record?.permissionCatalogue, selection.permissionMode)) {
    throw new Error('agent_session_permission_mode_invalid');
  }
  const { model, effort } = selection;
  const isAccepted = record?.modelCatalogue
    ? agentCatalogueAccepts(record.modelCatalogue, selection)
    : validateAgentSessionSelection(binding, { model, effort });
  if (!isAccepted) throw new Error('agent_session_selection_invalid');
}
