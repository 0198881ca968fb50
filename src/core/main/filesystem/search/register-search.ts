import { searchChannels } from '#contracts/shared/channels/search.ts';
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { FileSearch } from './file-search.ts';
import { createLatestWorkspaceSearch } from './latest-search.ts';
import type { WalkPolicy } from './walk-exclusions.ts';

export interface SearchPorts {
  readonly files: FileSearch;
  /** Throws unless the window may read everything below a folder, or write it. */
  readonly authorize: (call: Call, root: string, access: 'read' | 'write') => void;
  /** What the settings of the window's project keep out of searches in a folder. */
  readonly walkPolicy: (call: Call, root: string) => WalkPolicy;
}

/** Answers the window's searches and replacements in its workspace folders. */
export function registerSearchChannels(
  channels: ChannelRegistrar,
  { files, authorize, walkPolicy }: SearchPorts,
): void {
  const latest = createLatestWorkspaceSearch((...request) => files.searchInFilesGuarded(...request));
  channels.handle(searchChannels.searchText, async (call, root, query, options = {}) => {
    authorize(call, root, 'read');
    return await latest.search(call, root, query, options, walkPolicy(call, root));
  });
  channels.handle(searchChannels.cancelSearchText, (call, root) => latest.cancel(call, root));
  channels.handle(searchChannels.replaceText, async (call, root, query, replacement, options = {}) => {
    authorize(call, root, 'write');
    return await files.replaceInFilesGuarded(root, query, replacement, options, { policy: walkPolicy(call, root) });
  });
  channels.handle(searchChannels.listWorkspaceFiles, async (call, root) => {
    authorize(call, root, 'read');
    return await files.listWorkspaceFiles(root, undefined, { signal: call.signal, policy: walkPolicy(call, root) });
  });
}
