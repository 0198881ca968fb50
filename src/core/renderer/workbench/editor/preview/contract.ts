import type { MarkdownIt } from 'markdown-it';

/** A picture that the window may show, until it is released. Releasing it again does nothing. */
export interface FenceImage {
  readonly imageUrl: string;
  release(): void;
}

/** The plugin that draws the fences of a language: as SVG markup or as a picture. */
export interface FenceOwner {
  readonly pluginId: string;
  readonly render: (language: string, source: string) => Promise<string | FenceImage> | string | FenceImage;
}

/** A plugin that renders whole documents itself. */
export interface DocumentRenderer {
  readonly pluginId: string;
  /** Markup of the document; anything but a text leaves it to others. */
  readonly render: (path: string, source: string) => unknown;
  /** A person used an element that the markup marks with `data-plugin-action`. */
  readonly action: (name: string, data: Readonly<Record<string, string>>) => void;
}

/** Rules that a plugin adds to the parser. */
export interface ParserExtension {
  readonly pluginId: string;
  readonly fn: (parser: MarkdownIt) => void;
}

/** A saved choice of which plugin's rule a project's documents follow. */
export interface MarkdownBinding extends Readonly<Record<string, unknown>> {
  readonly provider: { readonly id: string };
  readonly ruleId: string;
}

/** What previews may do with the workspace and its rules. Files outside of the workspace are never read. */
export interface MarkdownWorkspacePort {
  pregrants(): readonly MarkdownBinding[];
  bindings(): readonly MarkdownBinding[];
  contains(path: string): boolean;
  enable(binding: MarkdownBinding): Promise<void>;
  /** The declaration of a rule whose plugin is not active yet. */
  coldRule(pluginId: string, ruleId: string): object | null;
  activate(pluginId: string, ruleId: string): void;
  read(path: string): Promise<string | null>;
  /** The workspace folder that holds a path. */
  rootOf(path: string): string | null;
  readBytes(path: string, maxBytes: number): Promise<Uint8Array | null>;
  open(path: string): void;
}

/** A picture from another machine, fetched because a person asked for it. */
export interface RemoteImageAnswer {
  readonly ok: boolean;
  readonly base64?: string;
  readonly contentType?: string;
  readonly error?: string;
}

export type RequestRemoteImage = (request: { readonly url: string }) => Promise<RemoteImageAnswer>;
