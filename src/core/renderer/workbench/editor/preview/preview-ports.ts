/*
 * Connects the previews to a window's plugins, settings and folders. Installing fills four
 * module-wide slots: the requests for fence and document plugins, the workspace port and the image
 * request. The port asks the owners anew at each call, so a changed folder or binding list takes
 * effect without a new install. Reading and opening files depend on one test, whether the path
 * lies in a workspace folder, while enabling a rule writes the settings and then has the tabs draw
 * again.
 */
import type { SettingsPatch, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { isInsideCanonicalWorkspace } from '#core/shared/platform/workspace-path.ts';
import { MAX_MARKDOWN_BINDINGS } from '#core/shared/settings/limits.ts';
import type { MarkdownBinding, MarkdownWorkspacePort, RequestRemoteImage } from './contract.ts';
import { setDocumentOwnerRequest, setFenceOwnerRequest, setMarkdownWorkspacePort } from './registries.ts';
import { setRemoteImageRequest } from './safety/remote-images.ts';

/** What previews need of the window's plugins. */
export interface MarkdownPluginHost {
  activateForMarkdownFence(language: string): void;
  activateForMarkdownDocument(): void;
  readonly markdownRules?: {
    markdownRuleOf(pluginId: string, ruleId: string): object | null | undefined;
    activateForMarkdownRule(pluginId: string, ruleId: string): void;
  };
}

export interface PreviewOwners {
  readonly platform: string;
  /** Undefined as long as the window has no plugins. */
  readonly pluginHost: () => MarkdownPluginHost | undefined;
  /** Rules that the product allows in every workspace. */
  readonly markdownPregrants?: readonly MarkdownBinding[];
  readonly config: {
    readonly current: Pick<SettingsSnapshot, 'markdownTransformBindings'>;
    update(patch: SettingsPatch): Promise<void>;
  };
  readonly folders: () => readonly string[];
  readonly editorTabs: () => { rerenderPreviews(): void; openFilePath?(path: string): Promise<unknown> };
  readonly readText: (path: string) => Promise<string | null>;
  readonly readBytes: (path: string, maxBytes: number) => Promise<Uint8Array | null>;
  readonly requestImage: RequestRemoteImage;
}

/** Joins the window's previews with its plugins, settings and workspace. Answers what parts them again. */
export function installPreviewPorts(owners: PreviewOwners): () => void {
  // The registry notes a language as requested before it calls this, so a request made while there
  // is no plugin host is spent until `forgetOwnerRequests` runs.
  setFenceOwnerRequest((language) => owners.pluginHost()?.activateForMarkdownFence(language));
  setDocumentOwnerRequest(() => owners.pluginHost()?.activateForMarkdownDocument());
  setMarkdownWorkspacePort(createWorkspacePort(owners));
  setRemoteImageRequest(owners.requestImage);
  // Empties the slots whoever filled them last, so it has to run before a next install, not after
  // it.
  return () => {
    setFenceOwnerRequest(null);
    setDocumentOwnerRequest(null);
    setMarkdownWorkspacePort(null);
    setRemoteImageRequest(null);
  };
}

function createWorkspacePort(owners: PreviewOwners): MarkdownWorkspacePort {
  const { config, editorTabs, folders, platform, pluginHost } = owners;
  const bindings = (): readonly MarkdownBinding[] =>
    config.current.markdownTransformBindings as readonly MarkdownBinding[];
  // Where folders are nested, the first in the list that holds the path wins, not the deepest.
  const rootOf = (path: string): string | null => folders().find((folder) => isInside(path, folder, platform)) ?? null;
  const contains = (path: string): boolean => rootOf(path) !== null;
  return {
    pregrants: () => owners.markdownPregrants ?? [],
    bindings,
    contains,
    rootOf,
    async enable(binding) {
      // Taking out an equal binding first replaces it instead of doubling it, and lets a rule that
      // is already bound be enabled again when the list is full.
      const others = bindings().filter((each) => !isSameBinding(each, binding));
      if (others.length >= MAX_MARKDOWN_BINDINGS) {
        throw new Error('markdown_bindings_full: this workspace already binds as many rules as it may');
      }
      // If the update rejects, so does `enable`, and the previews are not drawn again.
      await config.update({ markdownTransformBindings: [...others, binding] });
      editorTabs().rerenderPreviews();
    },
    coldRule: (pluginId, ruleId) => pluginHost()?.markdownRules?.markdownRuleOf(pluginId, ruleId) ?? null,
    activate: (pluginId, ruleId) => pluginHost()?.markdownRules?.activateForMarkdownRule(pluginId, ruleId),
    read: async (path) => (contains(path) ? owners.readText(path) : null),
    readBytes: async (path, maxBytes) => (contains(path) ? owners.readBytes(path, maxBytes) : null),
    open(path) {
      if (contains(path)) void editorTabs().openFilePath?.(path);
    },
  };
}

/** A path that has no canonical form lies nowhere. */
function isInside(path: string, folder: string, platform: string): boolean {
  try {
    return isInsideCanonicalWorkspace(path, folder, platform);
  } catch {
    return false;
  }
}

/**
 * Bindings that agree in provider and rule but differ in `owner` are two entries, and both count
 * towards the limit.
 */
function isSameBinding(left: MarkdownBinding, right: MarkdownBinding): boolean {
  return left.provider.id === right.provider.id && left.ruleId === right.ruleId && left['owner'] === right['owner'];
}
