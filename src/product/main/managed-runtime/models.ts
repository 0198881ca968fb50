/*
 * Reduces the runtime's provider listing to the models a person can choose from. Each model is
 * flattened into a row with a 'provider/model' id, a label and its efforts, and the rows go
 * through the shared catalogue check. Malformed parts are skipped, whereas oversized or unparsable
 * text throws.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { agentModelCatalogue } from '#contracts/shared/ai-tasks/model-catalogue.ts';
import { AGENT_MODEL_CATALOGUE_LIMITS } from '#contracts/shared/ai-tasks/session-models.ts';
import { utf8Length } from '#contracts/shared/json/index.ts';
import { ManagedOpencodeError } from './errors.ts';
import { MODEL_LISTING_BYTES } from './limits.ts';

/**
 * The answer when the shared check yields no catalogue.
 */
const NO_MODELS = JSON.stringify({ models: [], switchable: false });

/** The runtime's listing of its providers as the catalogue that agents' models are chosen from. It holds their keys. */
export function projectManagedModelCatalogue(text: string): string {
  // Counted in UTF-8 bytes and before parsing, so an oversized listing costs no parse.
  if (utf8Length(text) > MODEL_LISTING_BYTES) throw new ManagedOpencodeError('agent_model_catalogue_invalid');
  const listing: unknown = JSON.parse(text);
  const all = isPlainRecord(listing) && Array.isArray(listing['all']) ? (listing['all'] as unknown[]) : [];
  const rows = all
    .filter(isPlainRecord)
    .flatMap(({ id, models }) =>
      typeof id === 'string' && isPlainRecord(models)
        ? Object.entries(models).map(([modelId, model]) => ({ id: `${id}/${modelId}`, model }))
        : [],
    )
    .flatMap(({ id, model }) => (isPlainRecord(model) ? [{ id, label: model['name'], efforts: effortsOf(model) }] : []))
    .slice(0, AGENT_MODEL_CATALOGUE_LIMITS.models);
  const catalogue = agentModelCatalogue(rows, true);
  return catalogue ? JSON.stringify(catalogue) : NO_MODELS;
}

/**
 * A variant counts unless it is marked `disabled: true`: { low: {}, high: { disabled: true } }
 * gives ['low'].
 */
function effortsOf({ variants }: Readonly<Record<string, unknown>>): string[] {
  const isOn = (variant: unknown): boolean => !(isPlainRecord(variant) && variant['disabled'] === true);
  return Object.entries(isPlainRecord(variants) ? variants : {}).flatMap(([key, variant]) =>
    isOn(variant) ? [key] : [],
  );
}
