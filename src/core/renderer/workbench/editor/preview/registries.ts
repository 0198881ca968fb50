import type { DocumentRenderer, FenceOwner, MarkdownWorkspacePort, ParserExtension } from './contract.ts';

/** Who draws which fences, by language in lower case. */
export const fences = new Map<string, FenceOwner>();
/** In the order in which they are asked. */
export let documentRenderers: readonly DocumentRenderer[] = [];
/** Replaced with every change, so that a parser knows whether it is still current. */
export let pluginFns: readonly ParserExtension[] = [];

const requestedFences = new Set<string>();
let requestedDocumentOwner = false;
let fenceOwnerRequest: ((language: string) => void) | null = null;
let documentOwnerRequest: (() => void) | null = null;
let workspacePort: MarkdownWorkspacePort | null = null;

/** Lets a plugin draw the fences of these languages. Answers what undoes it. */
export function registerMarkdownFence(
  pluginId: string,
  languages: readonly string[],
  render: FenceOwner['render'],
): () => void {
  const owner: FenceOwner = { pluginId, render };
  const claimed = languages.map((language) => language.toLowerCase()).filter((language) => language !== '');
  for (const language of claimed) {
    fences.set(language, owner);
    requestedFences.delete(language);
  }
  return () => {
    for (const language of claimed) {
      if (fences.get(language) !== owner) continue;
      fences.delete(language);
      requestedFences.delete(language);
    }
  };
}

/** Lets a plugin render whole documents. Answers what undoes it. */
export function registerMarkdownDocument(
  pluginId: string,
  render: DocumentRenderer['render'],
  action: DocumentRenderer['action'],
): () => void {
  const renderer: DocumentRenderer = { pluginId, render, action };
  documentRenderers = [...documentRenderers, renderer];
  requestedDocumentOwner = false;
  return () => {
    documentRenderers = documentRenderers.filter((each) => each !== renderer);
    requestedDocumentOwner = false;
  };
}

/** Adds a plugin's rules to the parser; documents are then parsed in the window. Answers what undoes it. */
export function registerMarkdownPlugin(pluginId: string, fn: ParserExtension['fn']): () => void {
  const extension: ParserExtension = { pluginId, fn };
  pluginFns = [...pluginFns, extension];
  return () => {
    pluginFns = pluginFns.filter((each) => each !== extension);
  };
}

/** Asks, once for each language, for the plugin that draws its fences. */
export function requestFenceOwner(language: string): void {
  if (!fenceOwnerRequest || requestedFences.has(language)) return;
  requestedFences.add(language);
  fenceOwnerRequest(language);
}

/** Asks once for a plugin that renders documents. */
export function requestDocumentOwner(): void {
  if (!documentOwnerRequest || requestedDocumentOwner) return;
  requestedDocumentOwner = true;
  documentOwnerRequest();
}

/** The window has other plugins now: one that was asked for in vain may be among them. */
export function forgetOwnerRequests(): void {
  requestedFences.clear();
  requestedDocumentOwner = false;
}

export function setFenceOwnerRequest(request: ((language: string) => void) | null): void {
  fenceOwnerRequest = request;
}

export function setDocumentOwnerRequest(request: (() => void) | null): void {
  documentOwnerRequest = request;
}

export function setMarkdownWorkspacePort(port: MarkdownWorkspacePort | null): void {
  workspacePort = port;
}

/** Null in a window without a workspace. */
export function markdownWorkspacePort(): MarkdownWorkspacePort | null {
  return workspacePort;
}
