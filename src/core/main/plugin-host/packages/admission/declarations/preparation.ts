import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginPackageListing } from '../listing/package-listing.ts';
import { ACTIVATION_FACTS_FENCED, type PreparationClass, type PreparationPriority } from '../records.ts';
import type { PluginDeclarationSnapshots } from './snapshots.ts';

/** How urgently a window wants a package's code. Work that still waits follows a promotion. */
export class PluginPreparationPriority {
  #foreground: boolean;
  #target: PluginPreparationPriority | undefined;
  #contextCurrent: (() => void) | undefined;

  constructor(priority?: string) {
    this.#foreground = priority === 'foreground';
  }

  get priority(): PreparationClass {
    return this.#foreground ? 'foreground' : 'background';
  }

  bindContext(current: () => void): void {
    if (this.#contextCurrent) throw new Error('plugin_preparation_context_already_bound');
    this.#contextCurrent = current;
  }

  assertCurrent(): void {
    this.#contextCurrent?.();
  }

  promote(): void {
    this.assertCurrent();
    this.#foreground = true;
    this.#target?.promote();
  }

  /** Ties a request to the one preparation that it shares with others. */
  follow(target: PluginPreparationPriority): void {
    if (target === this || this.#target || target.#target) throw new Error('plugin_preparation_priority_alias');
    this.#target = target;
    if (this.#foreground) target.promote();
  }
}

/** Prepares one package's code for a window, once the listing under way has answered. */
export async function prepare(
  listing: Pick<PluginPackageListing, 'afterObservation'>,
  declarations: Pick<PluginDeclarationSnapshots, 'captureKey' | 'prepare'>,
  id: string,
  declarationTag: string,
  priority?: PreparationPriority,
): Promise<PluginPackageEntry> {
  if (priority instanceof PluginPreparationPriority) {
    const key = declarations.captureKey();
    priority.bindContext(() => {
      if (declarations.captureKey() !== key) throw new Error(ACTIVATION_FACTS_FENCED);
    });
  }
  return await listing.afterObservation(() => declarations.prepare(id, declarationTag, priority));
}
