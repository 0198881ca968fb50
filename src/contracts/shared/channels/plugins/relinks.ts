import { request } from '../channel.ts';
import { text } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

export type ToolRelinkCode =
  | 'tool_relink_undeclared'
  | 'tool_relink_cancelled'
  | 'tool_relink_limit'
  | 'tool_not_installed'
  | 'tool_not_executable'
  | 'tool_unreadable'
  | 'tool_too_large'
  | 'tool_version_unrecognised'
  | 'tool_binding_changed';

/** A plugin never learns the path. */
export interface ToolRelinkStatus {
  readonly bound: boolean;
  readonly version: string | null;
}

export type ToolRelinkResult<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly code: ToolRelinkCode };

const row = <Value>(name: string) =>
  request<(principal: PluginPrincipal, toolId: string) => ToolRelinkResult<Value>>(name, [
    pluginPrincipal,
    text({ min: 1, max: 128 }),
  ]);

/** Binds a plugin's tool to a program that the person picks, in the place of its name on the search path. */
export const pluginToolRelinkChannels = {
  pluginToolRelink: row<ToolRelinkStatus>('plugin-tools:relink'),
  pluginToolRelinkStatus: row<ToolRelinkStatus>('plugin-tools:relink-status'),
  pluginToolUnlink: row<{ readonly unlinked: boolean }>('plugin-tools:unlink'),
};
