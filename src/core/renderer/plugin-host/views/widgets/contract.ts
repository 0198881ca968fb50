import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginTextStreamPage } from '#contracts/plugin-api/resources/records.ts';
import type { PluginResourceTextReader } from '../../workers/runtime/resource-text.ts';

export interface TextStreamSource {
  read(stream: PluginRef, cursor: number): Promise<PluginTextStreamPage>;
  /** Ends when there is more to read, when there never will be, or when the time is over. */
  wait(stream: PluginRef, cursor: number, timeoutMs: number): Promise<unknown>;
}

/** What one plugin's widgets read from the host, in the plugin's name. */
export interface ViewWidgetPorts {
  readonly streams: TextStreamSource;
  /** The reader owns the ref. */
  paging(resource: PluginRef): Promise<PluginResourceTextReader>;
}
