import type {
  DecodedImageAnswer,
  DecoderFailure,
  ImageDecodeRequest,
  ImageFacts,
} from '#contracts/plugin-api/decoder/records.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';

export type { DecodedImageAnswer, DecoderFailure, ImageDecodeRequest, ImageFacts };
export type ViewImagePath = PluginMethodArguments<'view.loadImage'>[2];
export type ViewImageLimits = PluginMethodArguments<'view.loadImage'>[3];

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
