import type { PluginViewCanvasCommand } from '#contracts/plugin-api/views/operations/canvas.ts';

/** Only for commands that have passed their check: that alone keeps the names to drawing ones. */
export function replayCanvasCommands(
  context: CanvasRenderingContext2D,
  commands: readonly PluginViewCanvasCommand[],
): void {
  for (const [name, ...values] of commands) {
    if (name === 'set') Reflect.set(context, values[0]!, values[1]);
    else if (name === 'setLineDash') context.setLineDash(values as number[]);
    else {
      const method: unknown = Reflect.get(context, name);
      if (typeof method === 'function') method.apply(context, values);
    }
  }
}

/** A PNG of what `draw` puts on a fresh canvas, whose memory is given back on every path. */
export async function encodeCanvasPng(
  width: number,
  height: number,
  draw: (context: OffscreenCanvasRenderingContext2D) => void,
  failures: { readonly context: string; readonly encoding: string },
): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  try {
    const context = canvas.getContext('2d');
    if (!context) throw new Error(failures.context);
    draw(context);
    return await canvas.convertToBlob({ type: 'image/png' }).catch((cause: unknown) => {
      throw new Error(failures.encoding, { cause });
    });
  } finally {
    shrinkCanvas(canvas);
  }
}

export function shrinkCanvas(canvas: OffscreenCanvas): void {
  canvas.width = canvas.height = 0;
}
