import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { BROWSER_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';

export const BROWSER_DEBUG_TARGETS = ['chrome', 'msedge'] as const;
export type BrowserDebugTarget = (typeof BROWSER_DEBUG_TARGETS)[number];

export function isBrowserDebugTarget(value: unknown): value is BrowserDebugTarget {
  return BROWSER_DEBUG_TARGETS.some((target) => target === value);
}

/** The browser that a configuration's `type` names, with or without js-debug's prefix. */
export function browserTargetOfType(type: string): BrowserDebugTarget | undefined {
  return BROWSER_DEBUG_TARGETS.find((target) => type === target || type === `pwa-${target}`);
}

export interface BrowserLaunchRequest {
  readonly target: unknown;
  readonly url: string;
  /** Relative to the workspace root. */
  readonly webRoot?: string | undefined;
}

/** Null for another browser, an address that is not http(s), or a web root that leaves the workspace. */
export function browserLaunchConfiguration(
  name: string,
  { target, url, webRoot }: BrowserLaunchRequest,
): DebugLaunchConfiguration | null {
  const address = URL.parse(url);
  if (!isBrowserDebugTarget(target) || !address || !['http:', 'https:'].includes(address.protocol)) return null;
  if (webRoot && !isWorkspaceRelativePath(webRoot)) return null;
  return {
    name,
    type: BROWSER_DEBUG_ADAPTER_ID,
    request: 'launch',
    browser: target,
    url: address.href,
    ...(webRoot ? { webRoot: webRoot.replaceAll('\\', '/') } : {}),
  };
}

/** What js-debug gets for a browser launch. The executable is the verified one, never the configuration's own. */
export function browserDapLaunchConfiguration(
  { browser, ...configuration }: DebugLaunchConfiguration,
  runtimeExecutable: string,
): DebugLaunchConfiguration | null {
  if (!isBrowserDebugTarget(browser) || runtimeExecutable === '') return null;
  return { ...configuration, type: `pwa-${browser}`, runtimeExecutable };
}
