/*
 * Shows one artifact of a test run according to its kind. A trace goes straight to the trace port;
 * the other kinds are fetched from the host as base64 and end up as a draft document or as an
 * image in a dialog. The viewer keeps no state, so the root is asked for at each call, and without
 * one the call ends quietly.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { TestArtifact, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { openDialog } from '../../dialogs/open-dialog.ts';
import { element } from '../../kit/element.ts';

export interface TestArtifactPorts {
  readonly host: Pick<HostApi, 'devTestArtifact'>;
  readonly root: () => string | null;
  readonly trace: (root: string, result: TestRunResult, id: string) => Promise<void>;
  /** Opens a text as a new document without a file. */
  readonly previewDraft: (text: string) => void;
}

/** Shows what a run left behind. Writes nothing. */
export function createTestArtifactViewer(
  ports: TestArtifactPorts,
): (artifact: TestArtifact, result: TestRunResult) => Promise<void> {
  return async ({ id, kind }, result) => {
    const root = ports.root();
    if (root === null) return;
    if (kind === 'trace') return ports.trace(root, result, id);
    const preview = await ports.host.devTestArtifact(root, id);
    if (!preview) throw new Error(t('tests.artifactUnavailable'));
    const { name, base64 } = preview;
    if (preview.kind === 'text') {
      // atob gives one character per byte, so the bytes are rebuilt before they are decoded as
      // UTF-8. Used directly, the string would garble text beyond ASCII.
      const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
      return ports.previewDraft(new TextDecoder().decode(bytes));
    }
    const src = `data:${/\.png$/i.test(name) ? 'image/png' : 'image/jpeg'};base64,${base64}`;
    return openDialog<void>({ title: name, cancelled: undefined }, ({ box, button, answer, addActions }) => {
      const close = button(() => t('tests.closeArtifact'), answer);
      box.classList.add('test-artifact-dialog');
      box.append(element('img', { src, alt: name }));
      addActions(close);
      close.focus();
    });
  };
}
