import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';

export type ViewImagePath = PluginMethodArguments<'view.loadImage'>[2];
export type ViewImageLimits = PluginMethodArguments<'view.loadImage'>[3];
export type ImageDecodeRequest = Pick<ViewImageLimits, 'maxBytes' | 'maxPixels'>;

export interface DecoderFailure {
  readonly ok: false;
  readonly code: string;
  readonly message: string;
}

/** Of the source image. */
export interface ImageFacts {
  readonly mediaType: string;
  readonly alpha: unknown;
  readonly color: unknown;
  readonly width: number;
  readonly height: number;
  readonly vector: boolean;
  readonly frames: number;
  readonly durationMs: number;
  readonly bytes: number;
}

/** RGBA pixels, frame after frame, in `parts` parts. */
export interface DecodedImageAnswer extends ImageFacts {
  readonly ok: true;
  readonly rasterWidth: number;
  readonly rasterHeight: number;
  /** One for each frame, also of a still. */
  readonly delays: readonly number[];
  readonly plays: number;
  readonly parts: number;
  readonly first: Uint8Array;
  /** Names the parts after the first. */
  readonly token: string;
}

/** The isolated decoder, acting for one plugin. The window never decodes a plugin's file. */
export interface ViewImageDecoder {
  readonly render: (path: ViewImagePath, request: ImageDecodeRequest) => Promise<DecodedImageAnswer | DecoderFailure>;
  readonly part: (token: string, index: number) => Promise<Uint8Array | DecoderFailure>;
}

export interface ViewMediaPorts {
  /** Without it no image loads. */
  readonly decoder?: ViewImageDecoder | undefined;
  writeClipboardImage(png: Uint8Array): Promise<void>;
}

/** A canvas of a view, for pages that the decoder renders. */
export interface DecodedCanvas {
  alive(): boolean;
  /** Closes the bitmap. */
  draw(bitmap: ImageBitmap, width: number, height: number): void;
}
