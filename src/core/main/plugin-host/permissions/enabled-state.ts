import { endObservationTurn } from '../../platform/paths/observations.ts';
import type { PluginConsentJournal } from './consent/journal.ts';
import { mutatePluginPermission, type PluginDrainPorts, type PluginQuiesce } from './quiesced-change.ts';

export interface PluginEnabledStatePorts extends PluginDrainPorts {
  readonly journal: PluginConsentJournal;
  /** Whether a generation of the package is held, and where it lies for as long as it is. */
  readonly capturePackage: () => { readonly held: boolean; currentDirectory(): string | null };
  readonly assertWorkspaceCurrent: () => void;
  readonly quiesce: PluginQuiesce | undefined;
  readonly revokeAuthority: () => void;
  readonly write: (enabled: boolean) => void;
  readonly changed: () => void;
  readonly reportUnsaved: (error: unknown) => void;
}

/** Answers nothing when the state applied at once. Switching off keeps the decisions, and ends all that rests on them. */
export function setPluginEnabledState(
  id: string,
  enabled: boolean,
  ports: PluginEnabledStatePorts,
): Promise<void> | undefined {
  const { journal, quiesce } = ports;
  const installationId = journal.knownInstallation(id);
  const revokeConsent = (): void => {
    try {
      if (installationId !== null) journal.revoke(installationId, { retainEntries: true });
    } catch (error) {
      // It has taken effect. A journal that can't be written keeps nobody from switching a plugin off.
      ports.reportUnsaved(error);
    }
  };
  const apply = (): void => {
    if (!enabled) {
      revokeConsent();
      ports.revokeAuthority();
    }
    ports.write(enabled);
    endObservationTurn();
    ports.changed();
  };
  if (installationId === null || !quiesce) {
    apply();
    return undefined;
  }

  const identity = ports.capturePackage();
  const directory = identity.currentDirectory();
  const assertCurrent = (): void => {
    ports.assertWorkspaceCurrent();
    const isSamePackage = !(identity.held && directory === null) && identity.currentDirectory() === directory;
    if (!isSamePackage || journal.knownInstallation(id) !== installationId) {
      throw new Error('plugin_enabled_mutation_revoked');
    }
  };
  const commit = (): true => {
    assertCurrent();
    apply();
    return true;
  };
  assertCurrent();
  return ports.exclusive(async () => {
    assertCurrent();
    if (enabled) apply();
    else await mutatePluginPermission(id, commit, { ...ports, quiesce });
  });
}

export interface PluginEnabledSwitchPorts extends Omit<PluginEnabledStatePorts, 'assertWorkspaceCurrent'> {
  /** Runs the task once the listing in flight has settled. */
  readonly afterAdmission: (task: () => Promise<void> | undefined) => Promise<void> | undefined;
  readonly forgetSidecar: () => void;
  /** Null when the package is admitted; else why it is not. */
  readonly refusal: () => string | null;
  /** Throws once the asking window has left its project. */
  readonly workspace: () => string | null;
  readonly installationGeneration: () => number;
}

/** One turn of a plugin's switch. A package that can't run is not switched on. */
export function switchPlugin(id: string, enabled: boolean, ports: PluginEnabledSwitchPorts): Promise<void> | undefined {
  const workspace = ports.workspace();
  return ports.afterAdmission(() => {
    const refusal = enabled ? ports.refusal() : null;
    if (refusal !== null) throw new Error(refusal);
    const generation = ports.installationGeneration();
    return setPluginEnabledState(id, enabled, {
      ...ports,
      assertWorkspaceCurrent() {
        // What was admitted must be what is switched on.
        const isMoved = ports.workspace() !== workspace || (enabled && ports.installationGeneration() !== generation);
        if (isMoved) throw new Error('plugin_enabled_mutation_revoked');
      },
      write(value) {
        ports.write(value);
        ports.forgetSidecar();
      },
    });
  });
}
