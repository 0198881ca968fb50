import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { ProtectedConfigSaveOwner } from '../catalog/target-ports.ts';
import type { ConfigApplyManyPorts } from '../publication/contract.ts';
import type { PluginConfigMutationJournal } from '../publication/journal/mutation-journal.ts';
import { ConfigPublication } from '../publication/publication.ts';
import { STAGED_FILE_PORTS, stageText } from '../publication/staging/stage-file.ts';
import type { PluginConfigRecoveryStore } from '../recovery/recovery-store.ts';
import { protectedIdentityRevision } from './document-registry.ts';
import type { ProtectedSavePublisher, ProtectedSaveRequest } from './editor-service.ts';

type Ports = Pick<ConfigApplyManyPorts, 'publish' | 'rollback' | 'tidy'> & {
  readonly cleanup: NonNullable<ConfigApplyManyPorts['cleanup']>;
  /** Whether a file can be exchanged beside this one. */
  readonly probe: (targetPath: string, announce: (directory: string) => void) => Promise<boolean>;
};

const UNAVAILABLE = Object.freeze({ outcome: 'unavailable' } as const);

/** A protected document is saved as a plugin's change is: journaled, and in one step. The person has asked for it. */
export function createProtectedSavePublisher(
  journal: PluginConfigMutationJournal,
  recovery: Pick<PluginConfigRecoveryStore, 'put' | 'remove'>,
  ports: Ports,
  ownerOf: (
    pluginId: string,
    localId: string,
    request: Pick<ProtectedSaveRequest, 'targetKey' | 'targetPath'>,
  ) => ProtectedConfigSaveOwner | null,
): ProtectedSavePublisher {
  const publication = new ConfigPublication(journal, recovery, ports);
  return {
    async save(request) {
      const { documentId, documentRevision, pluginId, localId, targetPath, source, content } = request;
      const owner = ownerOf(pluginId, localId, request);
      if (!owner) return UNAVAILABLE;
      const start = journal.begin({
        ...owner,
        idempotencyKey: mintPluginRefHandle(),
        targetIds: [localId],
        requests: { documentId, documentRevision },
      });
      if (start.outcome !== 'started') return UNAVAILABLE;
      const { record } = start;
      const context = { pluginId, ...owner };
      const noteStaged = (stagedPath: string): void => journal.noteStaged(record, stagedPath);
      const question = {
        context,
        manifest: null,
        request: { localId, operationId: 'save', params: {}, bindings: {} },
        mutationRevision: record.mutationRevision,
        noteStaged,
      };
      const preview = { localId, label: localId, change: 'update', secret: true } as const;
      const staged = (await ports.probe(targetPath, noteStaged))
        ? await stageText(question, targetPath, content, preview, source, STAGED_FILE_PORTS)
        : null;
      if (!staged?.ok) {
        await publication.drop({ record, stages: [] });
        return UNAVAILABLE;
      }
      const { stage } = staged;
      const result = await publication.commit({ context, record, stages: [stage] });
      if ('ok' in result) return UNAVAILABLE;
      const [row] = result.targets;
      if (row?.state === 'applied') {
        return { outcome: 'saved', identityRevision: protectedIdentityRevision(stage.staged) };
      }
      return row?.state === 'failed' && row.errorCode === 'stale' ? { outcome: 'conflict' } : UNAVAILABLE;
    },
  };
}
