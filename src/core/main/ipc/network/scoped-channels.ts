/** The window's road to scoped requests and downloads. */
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginHttpChannels as rows } from '#contracts/shared/channels/plugins/http.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PageRooms } from '../../windows/page-rooms.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { pluginResourceFailureCode } from '../../plugin-host/resources/errors.ts';
import type { PluginHttpCall, PluginHttpEffects } from '../../plugin-host/transfers/http/effects.ts';
import { pluginHttpFailureCode, pluginOperationBoundary } from '../../plugin-host/transfers/http/errors.ts';
import { GENERATION_FENCED } from '../../filesystem/access/workspace-frame.ts';

/**
 * `windowOwnerId` names the owner under which transfers are kept, and `rooms` gives the page's
 * resources and its signal.
 */
export interface ScopedHttpChannelPorts {
  readonly channels: ChannelRegistrar;
  readonly principals: Pick<IpcPluginPrincipals, 'assertCapability'>;
  readonly rooms: Pick<PageRooms, 'resourcesFor'>;
  readonly windowOwnerId: (page: Page) => string;
  /** Runs work for the project that the window shows. */
  readonly runFor: (page: Page, work: () => void) => void;
}

export function registerScopedHttpIpc(ports: ScopedHttpChannelPorts, effects: PluginHttpEffects): void {
  const { channels, principals } = ports;

  // Builds the context of one call. The plugin id is settled once, and each later check must
  // arrive at the same id.
  function callOf({ page, signal, assertCurrent }: Call, principal: PluginPrincipal): PluginHttpCall {
    const assertCapability = (capability: string): void => {
      // A destroyed page can no longer be asked about its principal, so this comes before the
      // lookup.
      if (page.destroyed) throw new Error(GENERATION_FENCED);
      // The principal may have come to stand for another plugin since the call began; the work is
      // then given up as outdated.
      if (principals.assertCapability(page, principal, capability) !== pluginId) throw new Error(GENERATION_FENCED);
    };
    const pluginId = principals.assertCapability(page, principal, 'http');
    const room = ports.rooms.resourcesFor(page);
    // For work that goes on after the call has answered, such as a download. It ends with the
    // page's room and not with the call, and its check runs for the project the window shows.
    const persistent = {
      signal: room.signal,
      assertCurrent: () => ports.runFor(page, () => assertCapability('http')),
    };
    return {
      pluginId,
      ownerId: ports.windowOwnerId(page),
      signal,
      // Both must hold: the call itself is still current, and the plugin still has its right to
      // HTTP.
      assertCurrent() {
        assertCurrent();
        assertCapability('http');
      },
      assertCapability,
      room,
      persistent,
    };
  }

  const serving =
    <Rest extends unknown[], Answer>(
      operation: string,
      effect: (call: PluginHttpCall, ...rest: Rest) => Answer | Promise<Answer>,
    ) =>
    async (call: Call, principal: PluginPrincipal, ...rest: Rest): Promise<Answer> => {
      // Stands outside the `try`, so a refused principal is thrown as it is and not reported as a
      // failed operation.
      const caller = callOf(call, principal);
      try {
        // The `await` is needed: a bare return would let a rejected promise pass by the `catch`.
        return await effect(caller, ...rest);
      } catch (error) {
        // Only errors with a known HTTP or resource code are wrapped. Others go on unchanged.
        if ((pluginHttpFailureCode(error) ?? pluginResourceFailureCode(error)) === null) throw error;
        const [subject] = rest;
        // The first argument after the principal is added as the scope id only when it is a
        // string; an object is left out.
        const details = { pluginId: caller.pluginId, ...(typeof subject === 'string' && { originScopeId: subject }) };
        throw pluginOperationBoundary(error, `ipc.plugin.http.${operation}`, details);
      }
    };

  // The label ends up in the error's operation, here `ipc.plugin.http.scoped-request`.
  channels.handle(rows.pluginHttpScopedRequest, serving('scoped-request', effects.scoped));
  channels.handle(rows.pluginHttpTransferCreate, serving('transfer-create', effects.create));
  channels.handle(rows.pluginHttpDownload, serving('download', effects.download));
  channels.handle(rows.pluginHttpTransferStart, serving('transfer-start', effects.start));
  channels.handle(rows.pluginHttpTransferClaim, serving('transfer-claim', effects.claim));
  channels.handle(rows.pluginHttpTransferSnapshot, serving('transfer-snapshot', effects.snapshot));
  channels.handle(rows.pluginHttpTransferWatch, serving('transfer-watch', effects.watch));
  channels.handle(rows.pluginHttpTransferCancel, serving('transfer-cancel', effects.cancel));
  channels.handle(rows.pluginHttpTransferClose, serving('transfer-close', effects.close));
}
