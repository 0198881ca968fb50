/** How a plugin's write of a whole file meets the file's editor, which owns the document while it is open. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WriteTarget } from './contract.ts';
import { withLineFeeds } from './write-target.ts';

type Target = Pick<WriteTarget, 'title' | 'dirty' | 'getText' | 'replaceText' | 'save'>;

export interface PluginTextWritePorts {
  resolve(path: string): Target | null;
  /** An open file is saved with the window's rights, so the plugin's are asked for first. */
  assertWritable(path: string): Promise<void>;
  writeClosedFile(path: string, content: string): Promise<unknown>;
  /** The editor that opened the file while it was written. */
  resolveAfterClosedWrite(path: string): Promise<Target | null>;
}

export async function persistPluginTextWrite(
  path: string,
  content: string,
  ports: PluginTextWritePorts,
): Promise<void> {
  await ports.assertWritable(path);
  const open = ports.resolve(path);
  if (open) return reconcileOpenTarget(open, content, false);
  await ports.writeClosedFile(path, content);
  const opened = await ports.resolveAfterClosedWrite(path);
  if (opened) await reconcileOpenTarget(opened, content, true);
}

export async function reconcileOpenTarget(
  target: Target,
  content: string,
  writeAlreadyReachedDisk: boolean,
): Promise<void> {
  const { title } = target;
  const text = withLineFeeds(content);
  if (target.getText() !== text) {
    if (target.dirty) {
      throw new Error(
        t(writeAlreadyReachedDisk ? 'pluginWrite.changedAfterDiskWrite' : 'pluginWrite.dirtyConflict', { title }),
      );
    }
    target.replaceText(text);
    if (target.getText() !== text) throw new Error(t('pluginWrite.readOnly', { title }));
  }
  if (!(await target.save())) throw new Error(t('pluginWrite.changedDuringSave', { title }));
}
