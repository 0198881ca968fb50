import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';

const FRAMES = 40;

export function frame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}

/** Scrolls as a wheel does, with a jump now and then. */
export async function scroll(scroller: HTMLElement): Promise<void> {
  scroller.scrollTop = 0;
  await frame();
  for (let step = 0; step < FRAMES; step += 1) {
    scroller.scrollTop += step % 10 === 0 ? 50_000 : 700;
    await frame();
  }
}

/** An editor component with these lines: the peer of every long list. */
export function editorWith(lines: readonly string[]): EditorView {
  const editor = new EditorView({ state: EditorState.create({ doc: lines.join('\n'), extensions: [lineNumbers()] }) });
  editor.dom.style.cssText = 'flex: 1; height: 100%';
  return editor;
}
