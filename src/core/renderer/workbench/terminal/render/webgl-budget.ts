import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

export interface BrowserCapabilities {
  readonly deviceMemoryGB?: number | undefined;
  readonly hardwareConcurrency?: number | undefined;
}

/** What the page tells of the machine. */
export function browserCapabilities(): BrowserCapabilities {
  const { deviceMemory, hardwareConcurrency } = navigator as Navigator & { readonly deviceMemory?: number };
  return { deviceMemoryGB: deviceMemory, hardwareConcurrency: hardwareConcurrency || undefined };
}

/** How many contexts of the graphics card one window may hold. */
export function terminalWebglBudget({ deviceMemoryGB, hardwareConcurrency }: BrowserCapabilities): number {
  return Math.max(1, Math.min(budgetOf(deviceMemoryGB), budgetOf(hardwareConcurrency)));
}

/** Gigabytes and processors count alike. */
function budgetOf(amount: number | undefined): number {
  const cap = TERMINAL_POLICY.rendering.hardContextCap;
  if (amount === undefined || amount > 8) return cap;
  return Math.min(cap, amount <= 2 ? 2 : amount <= 4 ? 4 : 6);
}

let isAccelerated: boolean | undefined;

/** Without a graphics card its interface is emulated, which draws several times slower than plain elements. */
export function hasGraphicsCard(): boolean {
  isAccelerated ??= probe();
  return isAccelerated;
}

/** Emulations that don't own up to being slow are known by their names. */
const EMULATED = /swiftshader|llvmpipe|softpipe|software|basic render/i;

function probe(): boolean {
  const context = document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true });
  if (!context) return false;
  const names = context.getExtension('WEBGL_debug_renderer_info');
  const card = String(context.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : context.RENDERER));
  context.getExtension('WEBGL_lose_context')?.loseContext();
  return !EMULATED.test(card);
}
