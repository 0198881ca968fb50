/*
 * Builds the debug assistant over the debugger, the agent tasks and the host, and connects it to
 * the panel. Some ports come from the caller and are passed on; the rest are made here from the
 * debug controller, the tasks and the host's temporary breakpoints. Project and document revision
 * are asked for at each call, so the assistant compares its work with the present state and not
 * with that of the time it was built.
 */
import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import { isIdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { AssistantTasks } from '../../../model/assistants/contract.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { IdeDebugAssistant, type DebugAssistantPorts } from './debug-assistant.ts';
import { captureDebugKnowledgeStop, type DebugKnowledgeStop } from './debug-knowledge.ts';

/**
 * The ports that the caller supplies in the very form the assistant expects; the others are put
 * together below.
 */
type PassedOn =
  | 'saveCondition'
  | 'verifyProof'
  | 'completeReport'
  | 'reviewFix'
  | 'memoryBinding'
  | 'memoryCurrent'
  | 'captureMemoryProof'
  | 'changed';

export interface DebugAssistantFoundationPorts<Scope, Memory extends object> extends Pick<
  DebugAssistantPorts<Scope>,
  PassedOn
> {
  readonly debug: DebugController;
  projectId(): string | null;
  /** Moves with every change of any open document. */
  documentRevision(): string;
  readonly tasks: AssistantTasks;
  readonly host: Pick<HostApi, 'debugSetTemporaryBreakpoints' | 'debugClearTemporaryBreakpoints'>;
  /** What the team knows, for the panel. */
  readonly memory?: Memory | undefined;
  /**
   * A function, so that the panel can ask again later instead of keeping the first answer.
   */
  readonly anomaliesEnabled: () => boolean;
  readonly panel: {
    connectAssistant(
      assistant: IdeDebugAssistant<Scope>,
      memory: (Memory & DebugMemoryContext) | undefined,
      anomaliesEnabled: () => boolean,
    ): void;
  };
}

/**
 * Added to the caller's memory object before the panel gets it.
 */
export interface DebugMemoryContext {
  stop(): DebugKnowledgeStop | null;
  changed(): void;
}

/** Joins the debug assistant with the debugger, the tasks of agents and the debugger's panels. */
export function createDebugAssistantFoundation<Scope, Memory extends object>(
  ports: DebugAssistantFoundationPorts<Scope, Memory>,
): IdeDebugAssistant<Scope> {
  const { debug, tasks, host, memory } = ports;
  const assistant = new IdeDebugAssistant<Scope>({
    // These four are called through `ports`, which keeps their `this`. The optional ones below are
    // passed as they are, because a wrapper would always be defined and the assistant would take a
    // missing port for a present one.
    saveCondition: (...given) => ports.saveCondition(...given),
    verifyProof: (...given) => ports.verifyProof(...given),
    reviewFix: (...given) => ports.reviewFix(...given),
    changed: () => ports.changed(),
    completeReport: ports.completeReport,
    memoryBinding: ports.memoryBinding,
    memoryCurrent: ports.memoryCurrent,
    captureMemoryProof: ports.captureMemoryProof,
    supported: (command: IdeAssistantCommand) => tasks.supported(command),
    // Null without a project or without a stop, which the assistant reports as no selected frame.
    identity() {
      const projectId = ports.projectId();
      return projectId === null ? null : (debug.stopIdentity(projectId, ports.documentRevision()) ?? null);
    },
    // The context is captured first and then put to the person for approval; a refusal becomes
    // null, so nothing is launched.
    async capture({ projectId, documentRevision }) {
      const source = await debug.captureStopContext(projectId, documentRevision);
      return (await tasks.approve(source)) ? source : null;
    },
    launch(command, source, instruction) {
      // Throws before any task exists, and reaches the caller as a rejection because the assistant
      // launches inside an async method.
      if (!isIdeRuntimeSource(source)) throw new Error('Invalid captured debug context');
      return tasks.launch(command, { origin: source.origin, sources: [source], instruction });
    },
    evaluate: (expression, stop) => debug.validateBreakpointCondition(expression, stop),
    setTemporary: (...given) => host.debugSetTemporaryBreakpoints(...given),
    clearTemporary: (taskId) => host.debugClearTemporaryBreakpoints(taskId),
    restart: () => debug.restartSession(),
    // The assistant has already checked the stop, so only the link is used. The frame is selected
    // before the watch is added, and comparing with undefined lets frame 0 through.
    async reveal({ frameId, variableName }) {
      if (frameId !== undefined) await debug.selectFrame(frameId);
      if (variableName !== undefined) await debug.addWatch(variableName);
    },
  });
  // Stays undefined without a memory. The spread copies own properties only, so methods on a
  // prototype would be lost, and `stop` and `changed` replace members of the same name.
  const shown = memory && {
    ...memory,
    stop(): DebugKnowledgeStop | null {
      const projectId = ports.projectId();
      return projectId === null ? null : captureDebugKnowledgeStop(debug, projectId, ports.documentRevision());
    },
    changed: () => ports.changed(),
  };
  // Comes last, as the panel needs both the finished assistant and the completed memory.
  ports.panel.connectAssistant(assistant, shown, ports.anomaliesEnabled);
  return assistant;
}
