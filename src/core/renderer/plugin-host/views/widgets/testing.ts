/*
 * Sets up a view host for widget tests with the providers and the widgets joined, and offers short
 * makers for the operations that such tests apply. The widgets get the tree sources of the same
 * providers that are returned, so a test can reach both ends.
 */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { createTestViewHost, type TestViewHostOptions } from '../host/testing.ts';
import { ViewProviders } from '../providers/view-providers.ts';
import type { ViewWidgetPorts } from './contract.ts';
import { createViewWidgets } from './view-widgets.ts';

/**
 * The default for each port: a test that touches a port it did not supply gets a rejection instead
 * of an endless wait.
 */
const absent = (): Promise<never> => Promise.reject(new Error('not in this test'));

/** A test's view host with the widgets and the providers joined. */
export function createWidgetHost(ports: Partial<ViewWidgetPorts> = {}, options: TestViewHostOptions = {}) {
  const made = createTestViewHost(options);
  const providers = new ViewProviders(made.host);
  // The given ports come last and replace a default whole; `streams` is not merged method by
  // method.
  const all = { streams: { read: absent, wait: absent }, paging: absent, ...ports };
  made.host.join('providers', providers);
  made.host.join('widgets', createViewWidgets(made.host, providers.trees, all));
  return { ...made, providers };
}

/**
 * The cast lets a test pass any props, so the compiler does not check them against the component.
 */
export function component(id: number, name: string, props: unknown): PluginViewOp {
  return { op: 'host-component', id, version: 1, component: name, props } as PluginViewOp;
}

export function listen(id: number, ...types: readonly string[]): PluginViewOp[] {
  return types.map((type) => ({ op: 'listen', id, type }) as PluginViewOp);
}

export function texts(root: Element, selector: string): string[] {
  return [...root.querySelectorAll(selector)].map(({ textContent }) => textContent);
}
