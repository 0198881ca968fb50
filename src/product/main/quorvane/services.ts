/** The Quorvane service as plugins call it. Every step admits the call anew. */
import type {
  HostServiceCallLookup,
  HostServiceCallOptions,
  HostServiceCallOutcome,
  HostServiceReport,
} from '#contracts/plugin-api/services/host-service-status.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import {
  captureHostServiceCallAdmission,
  type PluginHostServiceAuthority,
} from '#core/main/plugin-host/services/calls/admission.ts';
import type { PreparedProductHostService } from '#core/main/plugin-host/services/calls/dispatchers.ts';
import type { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { codedError, type HostCodecPool, type HostPackageCaptures } from '#core/main/plugin-host/services/contract.ts';
import { callQuorvaneHostService } from './call.ts';
import {
  type CapturedProductHostContract,
  captureProductHostContract,
  dispatchProductDeploymentLease,
  projectHostBinding,
  type ReadPluginConfig,
} from './contract.ts';
import { PluginHostDeploymentLock } from './deployment-lock.ts';
import { inspectQuorvaneDiscovery, type ReadProductRemoteCredential, remoteQuorvaneDiscovery } from './discovery.ts';
import { getQuorvaneHostServiceCall } from './effects.ts';
import type { CredentialContext } from './requests.ts';

/** The plugin manager, as far as these services ask it. */
export type ProductServicePlugins = HostPackageCaptures & PluginHostServiceAuthority['plugins'];

export interface ProductHostServiceDeps {
  readonly plugins: ProductServicePlugins;
  readonly hostSourceParser: HostCodecPool;
  /** The merged settings of a plugin, for the asking window's project. */
  readonly readConfig: ReadPluginConfig;
  /** Read at each call: a lookup needs it too. */
  readonly hostServiceEffects: () => PluginHostServiceEffectJournal;
  readonly readProductRemoteCredential: ReadProductRemoteCredential;
  readonly homeDir: string;
  /**
   * Told the plugin's id through the callback that each project call hands on.
   */
  readonly onDispatchedEffect?: ((pluginId: string) => void) | undefined;
  readonly fetch?: typeof fetch | undefined;
}

interface ProjectCall {
  readonly grant: HostServiceGrant;
  readonly input: unknown;
  readonly captured: CapturedProductHostContract;
  /**
   * A function, because admission asks for the caller itself rather than taking an id read
   * earlier.
   */
  readonly caller: () => string;
  readonly options: HostServiceCallOptions | undefined;
  readonly credential?: CredentialContext;
}

/** What was waited for counts only if the call is still admitted afterwards. */
async function awaitHostServiceCallAdmission<Value>(work: Promise<Value>, assertCurrent: () => void): Promise<Value> {
  const value = await work;
  // The work may have taken long enough for consent, grant or caller to change, so its value is
  // dropped if this throws.
  assertCurrent();
  return value;
}

export function createProductHostServices(deps: ProductHostServiceDeps) {
  const { plugins, hostSourceParser, readConfig, homeDir } = deps;
  // One lock for all calls made through these services, so that acquire and release actions meet
  // in the same object. dispose ends it.
  const lock = new PluginHostDeploymentLock(homeDir);

  // The shared path of prepared and drafted calls. It fixes the admission first, then branches: a
  // deployment action goes to the lock, and everything else has its project bound before the
  // request is made.
  async function callProjectQuorvaneHostService(call: ProjectCall): Promise<HostServiceCallOutcome> {
    const { grant, input, captured, caller, credential } = call;
    const { pluginId, localId, operationId, generation } = grant;
    // The subject as it is at the start. The admission gets this value and also a function that
    // reads it afresh, which lets it notice a change.
    const subject = plugins.hostServiceEffectSubject(pluginId);
    const assertAdmitted = captureHostServiceCallAdmission(grant, subject, {
      consent: plugins.consent,
      caller,
      subject: () => plugins.hostServiceEffectSubject(pluginId),
      // Resolving with the grant's own generation ties the call to the plugin state that the grant
      // came from.
      resolve: () => plugins.resolveHostService(pluginId, localId, operationId, { generation }),
    });
    // The spread comes first so that the joined check below replaces the captured one. Code that
    // receives this contract then tests both with one call.
    const contract = Object.freeze({
      ...captured,
      assertCurrent() {
        assertAdmitted();
        captured.assertCurrent();
      },
    });
    // Deployment actions are found by operation id. In the test descriptor, 'deploy' maps to
    // 'acquire' and 'deployed' to 'release'. They return here, without reading the project
    // settings or touching the effect journal.
    const action = captured.binding.deployment.actions.find(({ operation }) => operation === operationId);
    if (action)
      return await dispatchProductDeploymentLease(lock, contract, action.action, input, subject.installationId);
    const binding = projectHostBinding(contract, () => readConfig(pluginId));
    // Binding the project is asynchronous, so admission is tested again before its result is used.
    const project = await awaitHostServiceCallAdmission(binding, assertAdmitted);
    return await callQuorvaneHostService({
      homeDir,
      grant,
      input,
      captured: contract,
      remote: remoteQuorvaneDiscovery(contract, readConfig, deps.readProductRemoteCredential),
      project,
      subject,
      journal: deps.hostServiceEffects(),
      idempotencyKey: call.options?.idempotencyKey,
      credential,
      // The callee knows nothing of plugin ids here, so the closure adds the one from the grant.
      onDispatchedEffect: () => deps.onDispatchedEffect?.(pluginId),
      fetch: deps.fetch,
    });
  }

  return Object.freeze({
    /** Null for a grant of another kind. */
    prepare(grant: HostServiceGrant, pluginId: string): PreparedProductHostService | null {
      // A grant of another plugin is an error, while a grant that isn't for this kind of service
      // gives null, so the asker can tell the two apart.
      if (grant.pluginId !== pluginId) throw codedError('product_host_service_owner_mismatch');
      // Captured once and shared by call and inspect. Each of them therefore has to check that it
      // is still current.
      const captured = captureProductHostContract(grant, plugins, hostSourceParser);
      if (!captured) return null;
      return Object.freeze<PreparedProductHostService>({
        call: (input, caller, options) => callProjectQuorvaneHostService({ grant, input, captured, caller, options }),
        async inspect(): Promise<HostServiceReport> {
          // Checked on both sides of the wait: first so that no stale contract is used for the
          // look-up, then so that no report is given for one that lapsed meanwhile.
          captured.assertCurrent();
          const found = await inspectQuorvaneDiscovery(homeDir, captured.codec, captured);
          captured.assertCurrent();
          return { label: captured.adapter.transport.displayName, ...found };
        },
      });
    },

    /** With a secret that the person typed. */
    async draft(
      caller: () => string,
      localId: string,
      operationId: string,
      input: unknown,
      value: string,
      options?: HostServiceCallOptions,
    ): Promise<HostServiceCallOutcome> {
      // Resolved for this call from the caller of the moment. The function itself is passed on
      // too, so that admission can ask it again later.
      const grant = plugins.resolveHostService(caller(), localId, operationId);
      if (!grant.ok) throw codedError(grant.code, grant.detail);
      const captured = captureProductHostContract(grant, plugins, hostSourceParser);
      // An operation may take a typed secret only if the adapter lists it in credentialDrafts.
      // Otherwise the call ends here, before the secret is put into a call.
      const draft = captured?.adapter.credentialDrafts?.find(({ operation }) => operation === operationId);
      if (!captured || !draft) throw new Error('This host-service operation has no SecretDraft sink');
      const credential = { draft, value };
      return await callProjectQuorvaneHostService({ grant, input, captured, caller, options, credential });
    },

    // Looks up an earlier call by its idempotency key. It is handed the journal but no grant, so
    // it sends nothing through the project path above.
    get: (installationId: string, localId: string, idempotencyKey: string): HostServiceCallLookup =>
      getQuorvaneHostServiceCall(deps.hostServiceEffects(), installationId, localId, idempotencyKey),

    dispose: (): void => lock.dispose(),
  });
}
