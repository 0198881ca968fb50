/*
 * Hands out process slots under two ceilings, one for each pair of owner and installation and one
 * for the whole application. A reservation holds both until its `release` is called.
 */
import { PluginNativeChildAdmissions } from '../sidecars/children/admissions.ts';
import { PluginNativeRunError } from './contract.ts';
import { PLUGIN_PROCESS_QUOTA } from './limits.ts';

/** Bounds the processes that plugins have running, of whatever kind. */
export class PluginProcessQuota {
  readonly #slots = new PluginNativeChildAdmissions();

  reserve(ownerId: string, installationId: string): { release(): void } {
    const own = this.#slots.reserve(`${ownerId}\0${installationId}`, PLUGIN_PROCESS_QUOTA.perInstallation);
    const shared = own && this.#slots.reserve('', PLUGIN_PROCESS_QUOTA.perApplication);
    const release = (): void => {
      own?.();
      shared?.();
    };
    if (shared) return { release };
    // When only the application's ceiling refuses, the installation's slot is already taken and
    // must go back.
    release();
    throw new PluginNativeRunError('process_capacity_exceeded');
  }

  get used(): number {
    return this.#slots.count('');
  }
}
