/** The models that Codex lists, page by page, and which of them take images. */
import { agentModelCatalogue, type ReportedModel } from '#contracts/shared/ai-tasks/model-catalogue.ts';
import {
  AGENT_IMAGE_MEDIA_TYPES,
  AGENT_MODEL_CATALOGUE_LIMITS,
  type AgentImageCapabilities,
  type AgentModelCatalogue,
} from '#contracts/shared/ai-tasks/session-models.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ProviderRecord } from '../contract.ts';
import { identifierIn } from '../records.ts';

const IMAGES: AgentImageCapabilities = Object.freeze({ images: true, imageMediaTypes: AGENT_IMAGE_MEDIA_TYPES });
const NO_IMAGES: AgentImageCapabilities = Object.freeze({ images: false, imageMediaTypes: Object.freeze([]) });

export class CodexModels {
  #rows: ProviderRecord[] = [];
  /** What "default" stands for: the person's own configuration, which the list does not know. */
  defaultModel: string | null = null;

  /** Answers the cursor of the page that is still to be asked for. */
  capture(page: unknown): string | null {
    const { data } = isRecord(page) ? page : {};
    const rows = Array.isArray(data) ? data.filter(isRecord) : [];
    this.#rows = [...this.#rows, ...rows];
    const isEnough = rows.length === 0 || this.#rows.length >= AGENT_MODEL_CATALOGUE_LIMITS.models;
    return isEnough ? null : identifierIn(page, 'nextCursor');
  }

  imageCapabilities(model: string | undefined): AgentImageCapabilities {
    const wanted = model === undefined || model === 'default' ? this.defaultModel : model;
    const row = this.#rows.find((one) => (one['model'] ?? one['id']) === wanted);
    const modalities = row?.['inputModalities'];
    // A model of the person's own provider is not listed. The tool takes such a one to see images.
    return !Array.isArray(modalities) || modalities.includes('image') ? IMAGES : NO_IMAGES;
  }

  allImageCapabilities(): Record<string, AgentImageCapabilities> {
    const ids = this.catalogue()?.models.map(({ id }) => id) ?? ['default'];
    return Object.fromEntries(ids.map((id) => [id, this.imageCapabilities(id)]));
  }

  catalogue(): AgentModelCatalogue | null {
    const rows = this.#rows.map((row): ReportedModel => {
      const efforts = row['supportedReasoningEfforts'];
      return {
        id: row['model'] ?? row['id'],
        label: row['displayName'],
        description: row['description'],
        efforts: Array.isArray(efforts) ? efforts.map((one) => (isRecord(one) ? one['reasoningEffort'] : one)) : [],
      };
    });
    const configured = rows.find(({ id }) => id === this.defaultModel);
    const own: ReportedModel = {
      id: 'default',
      label: configured?.label ?? this.defaultModel ?? 'Default',
      efforts: configured?.efforts,
      resolvedModel: this.defaultModel,
    };
    return agentModelCatalogue([own, ...rows], true, { model: 'default', effort: null });
  }
}
