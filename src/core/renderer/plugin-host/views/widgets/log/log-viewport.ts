import { defaultKeymap } from '@codemirror/commands';
import { Compartment, EditorState, type Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { FOLLOW_SLACK_PX } from '../limits.ts';

const logTheme = EditorView.theme({
  '&': { minHeight: '100%' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { overflow: 'visible', font: 'inherit' },
  '.cm-content': { caretColor: 'transparent' },
  '.cm-line': { padding: '0 8px' },
});

/** A read-only editor that grows with its text inside the plugin's element, which scrolls and decides the wrapping. */
export class LogViewport {
  readonly view: EditorView;
  readonly #element: HTMLElement;
  readonly #life = new AbortController();
  readonly #wrap = new Compartment();
  readonly #observer = new MutationObserver(() => this.#measureWrap());
  #wrapping: boolean | undefined;
  /** The wheel has begun to leave the end. Its first pixels must not be taken back by the next rows. */
  #isLeaving = false;
  /** Whether its last scrolling ended at the end. */
  #stoodAtEnd = true;
  /** The element's height when it was last seen to change. */
  #height = 0;
  readonly #sizeObserver = new ResizeObserver(() => this.#resized());
  readonly #follows: () => boolean;

  constructor(element: HTMLElement, extensions: Extension, follows: () => boolean) {
    const { signal } = this.#life;
    this.#element = element;
    this.#follows = follows;
    this.view = new EditorView({
      parent: element,
      extensions: [
        extensions,
        EditorState.readOnly.of(true),
        EditorView.editable.of(false),
        EditorView.contentAttributes.of(() => ({
          tabindex: '0',
          'aria-readonly': 'true',
          'aria-multiline': 'true',
          'aria-label': element.ariaLabel ?? '',
        })),
        keymap.of(defaultKeymap),
        this.#wrap.of([]),
        logTheme,
        EditorView.scrollHandler.of((_view, { head }, { y }) => this.#scroll(head, y)),
      ],
    });
    const onWheel = ({ deltaY }: WheelEvent): void => void (this.#isLeaving = deltaY < 0 && element.scrollTop > 0);
    element.addEventListener('wheel', onWheel, { passive: true, signal });
    element.addEventListener('scrollend', () => (this.#isLeaving = false), { signal });
    element.addEventListener('scroll', () => this.#scrolled(), { passive: true, signal });
    this.#observer.observe(element, { attributeFilter: ['class', 'style'] });
    this.#sizeObserver.observe(element);
    this.#measureWrap();
  }

  /** A smaller element hides its end, but nobody has scrolled away from it. */
  get isAtEnd(): boolean {
    // A hidden one shows nothing, not even its end.
    if (this.#element.clientHeight === 0) return this.#stoodAtEnd;
    const hasNewHeight = this.#element.clientHeight !== this.#height;
    return !this.#isLeaving && (this.#showsEnd() || (hasNewHeight && this.#stoodAtEnd));
  }

  /** At once, for the next delivery to see, and again when the editor has measured the new lines. */
  showEnd(): void {
    this.#isLeaving = false;
    this.#stoodAtEnd = true;
    this.view.dispatch({ effects: EditorView.scrollIntoView(this.view.state.doc.length, { y: 'end' }) });
    this.#element.scrollTop = this.#element.scrollHeight;
  }

  dispose(): void {
    this.#life.abort();
    this.#observer.disconnect();
    this.#sizeObserver.disconnect();
    this.view.destroy();
  }

  /** The word of a scrolling may come after the element's next height, which `#resized` sees to. */
  #scrolled(): void {
    if (this.#element.clientHeight === this.#height) this.#stoodAtEnd = this.#showsEnd();
  }

  #showsEnd(): boolean {
    const { scrollTop, clientHeight, scrollHeight } = this.#element;
    return scrollTop + clientHeight >= scrollHeight - FOLLOW_SLACK_PX;
  }

  /** Also when a hidden log is shown again. */
  #resized(): void {
    const { isAtEnd } = this;
    this.#height = this.#element.clientHeight;
    if (isAtEnd && this.#height > 0 && this.#follows()) this.showEnd();
  }

  /** The editor's own way would also scroll the view around the log, with every row that comes. */
  #scroll(position: number, alignment: string): boolean {
    const element = this.#element;
    if (alignment === 'end') {
      if (!this.#isLeaving) element.scrollTop = element.scrollHeight;
    } else if (alignment === 'center') {
      const top = this.view.documentTop + this.view.lineBlockAt(position).top - element.getBoundingClientRect().top;
      element.scrollTop += top - (element.clientHeight - this.view.defaultLineHeight) / 2;
    }
    return alignment === 'end' || alignment === 'center';
  }

  #measureWrap(): void {
    this.view.requestMeasure({
      key: this.#wrap,
      read: () => !['pre', 'nowrap'].includes(getComputedStyle(this.#element).whiteSpace),
      // The editor takes no transaction while it measures.
      write: (wrapping) => queueMicrotask(() => this.#setWrapping(wrapping)),
    });
  }

  #setWrapping(wrapping: boolean): void {
    if (this.#life.signal.aborted || wrapping === this.#wrapping) return;
    this.#wrapping = wrapping;
    this.view.dispatch({ effects: this.#wrap.reconfigure(wrapping ? EditorView.lineWrapping : []) });
  }
}
