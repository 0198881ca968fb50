import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { lspChannels } from '#contracts/shared/channels/lsp.ts';

/** The windows' language servers. None runs: every document and request is refused. */
export function composeLanguageServices({ channels }: { readonly channels: ChannelRegistrar }): void {
  const refuse = () => ({ ok: false, error: 'No language-server provider is ready' }) as const;
  channels.handle(lspChannels.lspOpen, refuse);
  channels.handle(lspChannels.lspChange, refuse);
  channels.handle(lspChannels.lspChangeEdit, refuse);
  channels.handle(lspChannels.lspRequest, refuse);
  channels.handle(lspChannels.lspWorkspaceSymbols, refuse);
  channels.handle(lspChannels.lspSave, () => {});
  channels.handle(lspChannels.lspClose, () => {});
  channels.handle(lspChannels.lspRestart, () => {});
  channels.handle(lspChannels.lspRestartServer, () => {});
  channels.handle(lspChannels.lspDispose, () => {});
  channels.on(lspChannels.lspCancel, () => {});
  channels.on(lspChannels.lspApplyEditResult, () => {});
}
