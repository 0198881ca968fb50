/*
 * Answers the tool status channel from one `ToolService` for all windows, which looks programs up
 * in the person's environment and is told to forget at shutdown.
 */
import { toolChannels } from '#contracts/shared/channels/platform.ts';
import { findExecutableSync } from '../../platform/process/tools/executable.ts';
import { ToolService } from '../../platform/process/tools/tool-service.ts';
import type { HostFeature, HostServices } from '../feature.ts';

/** Tells windows whether a developer tool is installed, and how to get it. */
export function composeTools({ channels, person, homeDirectory }: HostServices): HostFeature {
  const tools = new ToolService({
    async find(program) {
      // `PATH` follows the spread so that it replaces the person's plain value. It is built at
      // each lookup and so follows later changes.
      const env = { ...person.variables, PATH: person.user.pathWithUserBinDirectories() };
      return findExecutableSync(program, { cwd: homeDirectory, env });
    },
  });
  channels.handle(toolChannels.toolStatus, (call, id, refresh) => {
    // Comes first, so a call that is no longer current throws before any lookup.
    call.assertCurrent();
    return tools.status(id, refresh);
  });
  return { shutdown: { lifecycle: () => tools.forget() } };
}
