/**
 * Settles after the window had one chance to run other work. By a message and not by a timer, which a hidden window
 * puts off for a second. A long loop takes a `CooperativeTask`, which yields only when its slice is used up.
 */
export function yieldBrowserTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(undefined);
  });
}
