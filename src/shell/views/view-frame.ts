import { setTimeout as pause } from 'node:timers/promises';
import type { Clone, ConsoleLevel, Port, ViewOptions } from '#contracts/shared/shell/index.ts';
import { isRunning } from '../browser/metrics.ts';
import { mirrorConsole } from '../browser/page-console.ts';
import { DocumentProcess } from '../browser/page-process.ts';
import { BRIDGE_WORLD, installIsolatedScripts } from '../browser/page-scripts.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { runScript } from '../browser/run-script.ts';
import { killProcess } from '../hidden/hidden-target.ts';
import { closeAll, PagePorts } from '../ports/page-ports.ts';
import { GUARDS_FIELD, VIEW_BINDING, VIEW_KEYS_GLOBAL, VIEW_PORTS_GLOBAL, type ViewNote } from '../wire/view-notes.ts';
import type { SettleKeys } from './stray-keys.ts';
import { attachFrames, type ViewLayerPorts } from './view-layer.ts';

/** A page that takes longer to answer while the person waits for another counts as hanging. */
const HANGING_MS = 1_500;
const LOOK_MS = 20;

export interface ViewFramePorts {
  readonly layer: ViewLayerPorts;
  readonly options: ViewOptions;
  /** The origin whose documents get ports and the bridge; null in a view of the network. */
  readonly origin: string | null;
  /** Has the requests of a session wait until the view has decided on them. */
  hold(session: ProtocolSession): void;
  navigated(frame: Result): void;
  note(note: ViewNote): void;
  /** A frame asks whether the keys that it gets are meant for it. `settle` tells it, and answers those that are not. */
  keysHeld(frame: string, settle: SettleKeys): void;
  console(level: ConsoleLevel, text: string): void;
  gone(reason: string, exitCode: number): void;
}

interface FrameDocument {
  readonly ports: PagePorts | null;
  readonly process: DocumentProcess;
}

/** A view's frame while it lives in a process other than the window's, with the frames inside it. */
export class ViewFrame {
  readonly #session: ProtocolSession;
  readonly #id: string;
  readonly #ports: ViewFramePorts;
  #document: FrameDocument | null = null;
  /** Settles the wait for a crash that the host itself caused. */
  #ended: (() => void) | null = null;

  constructor(session: ProtocolSession, id: string, ports: ViewFramePorts) {
    this.#session = session;
    this.#id = id;
    this.#ports = ports;
    const stopWatching = ports.layer.browser.onCrash(id, (reason, exitCode) => void this.#crashed(reason, exitCode));
    session.onEnd(() => {
      stopWatching();
      this.endDocument();
    });
    session.on('Runtime.executionContextCreated', ({ context }) => this.#meetDocument(context));
    session.on('Page.frameNavigated', ({ frame }) => frame.id === id && ports.navigated(frame));
    this.#prepare(session);
  }

  get hasDocument(): boolean {
    return this.#document !== null;
  }

  async processId(): Promise<number | null> {
    return this.#document?.process.read() ?? null;
  }

  deliver(channel: string | null, value: unknown, ports: readonly Port[]): void {
    if (this.#document?.ports) this.#document.ports.deliver(channel, value, ports);
    else closeAll(ports);
  }

  async run(script: string, world?: string): Promise<Clone> {
    if (!this.#document) throw new Error('The view has no page');
    return runScript(this.#session, this.#id, script, world);
  }

  /** The next document of the same site would wait for ever for a process that hangs. */
  async endIfHanging(): Promise<void> {
    const answered = this.run('0').catch(() => null);
    if ((await Promise.race([answered, pause(HANGING_MS, 'late', { ref: false })])) !== 'late') return;
    const [processId, windowProcessId] = await this.#withoutScripts(() =>
      Promise.all([this.processId(), this.#ports.layer.windowProcessId()]),
    );
    if (processId === null || windowProcessId === null || processId === windowProcessId) return;
    const heard = new Promise<void>((resolve) => (this.#ended = resolve));
    killProcess(processId);
    while (isRunning(processId)) await pause(LOOK_MS);
    await Promise.race([heard, pause(HANGING_MS, null, { ref: false })]);
    this.#ended = null;
  }

  endDocument(): void {
    this.#document?.ports?.close();
    this.#document = null;
  }

  /** A process in an endless loop holds up the trace that would name it. It still hears these commands. */
  async #withoutScripts<Value>(read: () => Promise<Value>): Promise<Value> {
    const ask = (method: string, parameters = {}): Promise<unknown> =>
      Promise.race([this.#session.ask(method, parameters).catch(() => null), pause(HANGING_MS, null, { ref: false })]);
    await ask('Emulation.setScriptExecutionDisabled', { value: true });
    await ask('Runtime.terminateExecution');
    try {
      return await read();
    } finally {
      await ask('Emulation.setScriptExecutionDisabled', { value: false });
    }
  }

  /** In place of the browser's own dialog. */
  async #chooseFile(session: ProtocolSession, { backendNodeId }: Result): Promise<void> {
    const described = await session.ask('DOM.describeNode', { backendNodeId }).catch(() => null);
    if (!described || described['node'].attributes.includes(GUARDS_FIELD)) return;
    const path = await this.#ports.options.chooseFile?.();
    if (path != null) session.tell('DOM.setFileInputFiles', { files: [path], backendNodeId });
  }

  /** For the view's own frame, and for each inside it that has another process. */
  #prepare(session: ProtocolSession): void {
    const { layer, options, origin } = this.#ports;
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === VIEW_BINDING) this.#note(payload, session, executionContextId);
    });
    session.on('Page.windowOpen', ({ url }) => options.popup?.(url));
    session.on('Page.fileChooserOpened', (chooser) => void this.#chooseFile(session, chooser));
    mirrorConsole(session, this.#ports.console);
    this.#ports.hold(session);
    attachFrames(layer.browser, session, (inner) => this.#prepare(inner));
    session.tell('Page.enable');
    session.tell('Page.setInterceptFileChooserDialog', { enabled: true });
    session.tell('Runtime.enable');
    session.tell('Runtime.addBinding', { name: VIEW_BINDING, executionContextName: BRIDGE_WORLD });
    const preferences = options.session ? options.preferences : {};
    installIsolatedScripts(session, layer.scripts, 'view-world', { origin }, preferences).then(
      () => session.tell('Runtime.runIfWaitingForDebugger'),
      (error: unknown) => session.hasEnded || console.error('[shell] a view could not be prepared:', error),
    );
  }

  #meetDocument({ name, origin, uniqueId, auxData }: Result): void {
    if (name !== BRIDGE_WORLD || auxData.frameId !== this.#id) return;
    this.endDocument();
    const ports = origin === this.#ports.origin ? new PagePorts() : null;
    ports?.connect((frame) => {
      const expression = `${VIEW_PORTS_GLOBAL}('${Buffer.from(frame).toString('base64')}')`;
      // Fails only for a document that is gone, whose ports close then.
      this.#session.ask('Runtime.evaluate', { expression, uniqueContextId: uniqueId }).catch(() => null);
    });
    const { browser, session } = this.#ports.layer;
    this.#document = { ports, process: new DocumentProcess(browser, session, this.#id) };
  }

  #note(json: string, session: ProtocolSession, contextId: number): void {
    try {
      const note = JSON.parse(json) as ViewNote;
      if (note[0] === 'ports') this.#document?.ports?.accept(Buffer.from(note[1], 'base64'));
      else if (note[0] !== 'asks') this.#ports.note(note);
      else {
        this.#ports.keysHeld(`${session.id} ${contextId}`, async (leftAt) => {
          const expression = `${VIEW_KEYS_GLOBAL}(${leftAt})`;
          const answer = await session.ask('Runtime.evaluate', { expression, contextId, returnByValue: true });
          return answer['result'].value ?? [];
        });
      }
    } catch (error) {
      console.error('[shell] a view sent a message that can’t be read:', error);
      this.#document?.ports?.close();
    }
  }

  async #crashed(reason: string, exitCode: number): Promise<void> {
    const document = this.#document;
    this.#document = null;
    if (this.#ended) this.#ended();
    else
      this.#ports.gone(await this.#ports.layer.browser.explainCrash(reason, document?.process.known ?? null), exitCode);
    document?.ports?.close();
  }
}
