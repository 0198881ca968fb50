/*
 * Registers the handlers by which a window lets a sidecar read and write files for a plugin, in
 * two ways. The one-shot call binds its files, puts their URLs into the request body, sends it and
 * waits for the answer, all within one handler. The declared way spreads the same life over
 * create, start, snapshot, watch, cancel and close, where each step after create names the
 * transfer and has to show that the caller owns it. Both ways first tie their state to the
 * sidecar's process, so that its end closes their jobs and bindings.
 */
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import { isPrivateSidecarControl } from '#contracts/plugin-api/sidecars/private-controls.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { sidecarTransferChannels as rows } from '#contracts/shared/channels/plugins/transfers.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { SidecarCall } from '../../plugin-host/runtime/sidecars/calls/bound-calls.ts';
import type { ServiceProcessManager } from '../../plugin-host/runtime/sidecars/manager.ts';
import type { TransferBindingHandle } from '../../plugin-host/transfers/sidecar/broker.ts';
import { transferFault } from '../../plugin-host/transfers/sidecar/errors.ts';
import {
  DeclaredSidecarTransfers,
  type DeclaredTransferPorts,
} from '../../plugin-host/transfers/sidecar/runs/declared-transfers.ts';

/**
 * `services` is widened by `ownSidecarEffect`, which `followGeneration` needs; the whole object
 * also serves as the ports of `DeclaredSidecarTransfers`.
 */
export interface SidecarTransferIpcPorts extends Omit<DeclaredTransferPorts, 'services'> {
  readonly services: DeclaredTransferPorts['services'] & Pick<ServiceProcessManager, 'ownSidecarEffect'>;
  /** Both throw for a principal that the window doesn't hold; the first also for a plugin that may start nothing. */
  readonly resolveCaller: (window: Page, principal: PluginPrincipal) => string;
  readonly resolveIssuedPrincipal: (window: Page, principal: PluginPrincipal) => string;
  /** One call of the plugin, judged like every other. */
  readonly send: (window: Page, principal: PluginPrincipal, call: SidecarCall) => Promise<SidecarResponse>;
  /** Whether the host can fill in the endpoints of tunnels. */
  readonly fillsServiceEndpoints: () => boolean;
}

/** The files that sidecars read and write for their plugins. */
export function registerSidecarTransferIpc(
  ipc: Pick<ChannelRegistrar, 'handle'>,
  deps: SidecarTransferIpcPorts,
): DeclaredSidecarTransfers {
  const { broker, creditServer, jobs, services, resolver } = deps;
  const declared = new DeclaredSidecarTransfers(deps);

  /** What the sidecar has open ends with its process. */
  function followGeneration(window: Page, processId: string, pluginId: string): void {
    // A process that the broker knows has its closer already, so further calls don't pile up more
    // of them.
    if (broker.knows(processId)) return;
    const isOwned = services.ownSidecarEffect(window, processId, pluginId, () => {
      // The jobs go first, because a job's `dispose` reaches back into the broker through
      // `abandon`.
      jobs.closeGeneration(processId);
      broker.closeGeneration(processId);
    });
    // Without a registered effect nothing would clean up when the process ends, so the transfer is
    // refused before anything is bound.
    if (!isOwned) throw transferFault('sidecar_unavailable');
  }

  // Gives each slot a URL under its field name: a 'read' slot `src` gets one from `expose`, a slot
  // of another direction one from `exposeDownload`. The slots are taken one after another, and a
  // failure at one leaves the earlier URLs for the caller to revoke.
  async function filled(binding: TransferBindingHandle, body: string | undefined): Promise<string> {
    const urls: Record<string, string> = {};
    for (const { field, direction } of binding.slots) {
      urls[field] = await (direction === 'read'
        ? creditServer.expose(binding.id, field)
        : creditServer.exposeDownload(binding.id, field));
    }
    return binding.fill(body, urls);
  }

  ipc.handle(
    rows.serviceSidecarTransferCall,
    async ({ page }, id, path, request, requestId, transfers, principal, networkEndpoints) => {
      const pluginId = deps.resolveCaller(page, principal);
      // Refused before the binding exists, so there is nothing to undo.
      if (isPrivateSidecarControl(request.body)) throw transferFault('sidecar_control_private');
      followGeneration(page, id, pluginId);
      const binding = broker.bind({ generation: id, pluginId, slots: transfers, resolver: resolver(page, pluginId) });
      // Tells who cleans up. Until the request is sent, `dispose` abandons the binding; from then
      // on `run` does so if the sending fails.
      let isDispatched = false;
      const abandon = (): void => {
        broker.abandon(binding.id);
        creditServer.revoke(binding.id);
      };
      let transfer: string;
      // Until a job exists nobody else would release the binding and its URLs, so a failure in
      // filling, in the endpoint check or in creating the job abandons them here.
      try {
        const body = await filled(binding, request.body);
        if (networkEndpoints && !deps.fillsServiceEndpoints()) {
          throw new Error('sidecar_endpoint_binding_invalid: no MAIN service owner');
        }
        const run = async (): Promise<SidecarResponse> => {
          // Checked when the job runs, since time may have passed since the binding was made. A
          // throw here leaves `isDispatched` false, so `dispose` still abandons.
          binding.verify();
          isDispatched = true;
          // The key is left out when there are no endpoints, instead of being passed as undefined.
          const lanes = networkEndpoints ? { networkEndpoints } : {};
          // The filled body replaces the plugin's own; the rest of the request goes out as it
          // came.
          const call = { id, path, request: { ...request, body }, requestId, lanes };
          const response = await deps.send(page, principal, call).catch((error: unknown) => {
            abandon();
            throw error;
          });
          return { ...response, body: broker.started(binding.id, response) };
        };
        const dispose = (): void => {
          if (!isDispatched) abandon();
        };
        ({ transfer } = jobs.create({ pluginId, generation: id, run, dispose }));
      } catch (error) {
        abandon();
        throw error;
      }
      try {
        jobs.start(transfer, 0);
        return (await jobs.wait(transfer)) as SidecarResponse;
      } finally {
        // Runs after success and failure alike, so the one-shot job doesn't outlive its handler.
        jobs.close(transfer);
      }
    },
  );
  ipc.handle(
    rows.serviceSidecarTransferCreate,
    ({ page: window }, processId, sidecarId, operationId, input, transfers, principal) => {
      const pluginId = deps.resolveCaller(window, principal);
      followGeneration(window, processId, pluginId);
      return declared.create({ window, pluginId, processId, sidecarId, operationId, input, transfers });
    },
  );

  /** Also for a plugin that has just been switched off. */
  const own = (window: Page, transfer: string, principal: PluginPrincipal): string => {
    // Goes by the issued principal, so a plugin that may no longer start anything can still look
    // at, cancel and close what it owns.
    declared.assertOwned(window, deps.resolveIssuedPrincipal(window, principal), transfer);
    return transfer;
  };
  ipc.handle(rows.serviceSidecarTransferStart, ({ page }, transfer, revision, principal) => {
    // Starting asks for more than ownership: `resolveCaller` also refuses a plugin that may start
    // nothing, which `own` alone would let through.
    deps.resolveCaller(page, principal);
    return declared.deliver(transfer, jobs.start(own(page, transfer, principal), revision));
  });
  ipc.handle(rows.serviceSidecarTransferSnapshot, ({ page }, transfer, principal) =>
    declared.deliver(transfer, jobs.snapshot(own(page, transfer, principal))),
  );
  ipc.handle(rows.serviceSidecarTransferWatch, async ({ page }, transfer, observedRevision, principal) =>
    declared.deliver(transfer, await jobs.waitAfter(own(page, transfer, principal), observedRevision)),
  );
  ipc.handle(rows.serviceSidecarTransferCancel, ({ page }, transfer, principal) =>
    declared.deliver(transfer, jobs.cancel(own(page, transfer, principal))),
  );
  ipc.handle(rows.serviceSidecarTransferClose, ({ page }, transfer, principal) =>
    jobs.close(own(page, transfer, principal)),
  );
  // Callers get the same instance that these handlers use, and with it the transfers they created.
  return declared;
}
