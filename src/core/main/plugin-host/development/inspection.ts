import type { HiddenPage, Remove } from '#contracts/shared/shell/index.ts';
import type { PluginContainerInspection } from '../runtime/containers/pages/container-page.ts';

/** The browser's developer tools on one container. Null when they are no longer wanted. */
export function createPluginInspectionFrontend(
  page: Pick<HiddenPage, 'inspect'>,
  current: () => boolean,
  report: (error: unknown) => void,
): PluginContainerInspection | null {
  if (!current()) return null;
  let state: 'made' | 'opened' | 'disposed' = 'made';
  let close: Remove | undefined;
  function dispose(): void {
    state = 'disposed';
    close?.();
    close = undefined;
  }
  function opened(closeTools: Remove): void {
    close = closeTools;
    if (state === 'disposed' || !current()) dispose();
  }
  return {
    // The tools are a page of the browser itself. Nothing that they load passes the container's filter.
    allows: () => false,
    open() {
      if (!current()) dispose();
      if (state !== 'made') return;
      state = 'opened';
      page.inspect().then(opened, report);
    },
    dispose,
  };
}
