/**
 * What the window's code intelligence asks of the host. Each call names the workspace folder that it is about, and is
 * refused for one that the window hasn't open.
 */
import type { FileChurn, HistoryFact } from '../../intelligence/history.ts';
import { isRunProposal, type RunProposal } from '../../intelligence/run-assistance.ts';
import {
  isIntelligenceSymbol,
  type IntelligenceSymbol,
  type SemanticIndexState,
  type SemanticSearchAnswer,
} from '../../intelligence/semantic-index.ts';
import type { SettingsSnapshot } from '../../settings/snapshot.ts';
import { event, request } from '../channel.ts';
import { list, oneOf, optional, parsedLater, text, textLike, type Check } from '../checks.ts';

export interface RunManifest {
  readonly filePath: string;
  readonly content: string;
}

/** All that an agent may read to propose run configurations. The digest binds its proposals to exactly this. */
export interface RunManifestSet {
  readonly manifests: readonly RunManifest[];
  readonly digest: string;
}

export type RunProposalsAnswer =
  | { readonly ok: true; readonly proposals: readonly RunProposal[] }
  /** "stale": the project's manifests are not those that the proposals were made from. */
  | { readonly ok: false; readonly reason: 'stale' | 'invalid' };

export type KnowledgeService = 'symbol-knowledge' | 'knowledge';

export interface KnowledgeSession {
  readonly session: string;
  /** The plugins that must run before the first call. */
  readonly providers: readonly string[];
}

/** A service that no plugin provides answers null, and so does one whose question the person declined. */
export type KnowledgeAnswer = { readonly value: unknown } | null;

export interface SemanticIndexNews {
  readonly root: string;
  readonly state: SemanticIndexState;
}

const MAX_PATH_LENGTH = 32_768;
const MAX_PROPOSALS = 64;
const MAX_QUERY_LENGTH = 65_536;
const MAX_UNSAVED_LENGTH = 524_288;

const root = text({ min: 1, max: MAX_PATH_LENGTH });
const file = root;
const name = text({ min: 1, max: 256 });
const commit = textLike(/^[0-9a-f]{7,64}$/i, 'a commit', 64);
const digest = textLike(/^[0-9a-f]{64}$/, 'a digest', 64);

function proved<Value>(test: (value: unknown) => value is Value, what: string): Check<Value> {
  return (value, field) => (test(value) ? null : `${field} must be ${what}`);
}

export const ideIntelligenceChannels = {
  /** Answers once the refresh has settled, also when a newer one took its place. */
  ideIntelligenceRefresh: request<(root: string) => void>('ide-intelligence:refresh', [root]),
  /** An empty query only asks for the state. */
  ideIntelligenceSearch: request<(root: string, query: string) => SemanticSearchAnswer>('ide-intelligence:search', [
    root,
    text({ max: MAX_QUERY_LENGTH }),
  ]),
  /** Null where git knows nothing of the file. The symbol's range is that of the unsaved text, where there is one. */
  ideIntelligenceHistory: request<
    (root: string, symbol: IntelligenceSymbol, unsaved?: string) => readonly HistoryFact[] | null
  >('ide-intelligence:history', [
    root,
    proved(isIntelligenceSymbol, 'a symbol'),
    optional(text({ max: MAX_UNSAVED_LENGTH })),
  ]),
  ideIntelligenceCommit: request<(root: string, commit: string, file: string) => string | null>(
    'ide-intelligence:commit',
    [root, commit, file],
  ),
  ideIntelligenceChurn: request<(root: string, file: string) => FileChurn | null>('ide-intelligence:churn', [
    root,
    file,
  ]),
  ideRunManifests: request<(root: string) => RunManifestSet>('ide-intelligence:run-manifests', [root]),
  ideRunPrepareProposals: request<
    (root: string, digest: string, proposals: readonly RunProposal[]) => RunProposalsAnswer
  >('ide-intelligence:run-prepare', [root, digest, list(proved(isRunProposal, 'a proposal'), MAX_PROPOSALS)]),
  ideRunProposals: request<(root: string) => readonly RunProposal[]>('ide-intelligence:run-proposals', [root]),
  /** Writes the chosen ones, all or none of a file. */
  ideRunSave: request<(root: string, ids: readonly string[]) => void>('ide-intelligence:run-save', [
    root,
    list(text({ min: 1, max: 8192 }), MAX_PROPOSALS),
  ]),
  ideRuntimeConsent: request<(root: string, value: SettingsSnapshot['ai.runtimeContext']) => void>(
    'ide-intelligence:runtime-consent',
    [root, oneOf('ask', 'always', 'never')],
  ),
  ideRuntimeReadConsent: request<(root: string) => SettingsSnapshot['ai.runtimeContext']>(
    'ide-intelligence:runtime-consent-read',
    [root],
  ),
  /** Null when nobody provides the service. */
  ideKnowledgePrepare: request<(root: string, service: KnowledgeService) => KnowledgeSession | null>(
    'ide-intelligence:knowledge-prepare',
    [root, oneOf('symbol-knowledge', 'knowledge')],
  ),
  /** The handler checks the arguments by the service's contract. */
  ideKnowledgeCall: request<
    (
      root: string,
      session: string,
      service: KnowledgeService,
      operation: string,
      args: readonly unknown[],
    ) => KnowledgeAnswer
  >('ide-intelligence:knowledge-call', [
    root,
    name,
    oneOf('symbol-knowledge', 'knowledge'),
    name,
    list(parsedLater<unknown>(), 1),
  ]),
  /** The state of an index that this window uses. */
  onIdeIntelligenceState: event<SemanticIndexNews>('ide-intelligence:state'),
};
