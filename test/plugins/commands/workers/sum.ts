/**
 * Answers each list of numbers with its sum, 0 for an empty list.
 */
export function activate(port: MessagePort): void {
  port.onmessage = ({ data }: MessageEvent<number[]>) => port.postMessage(data.reduce((sum, each) => sum + each, 0));
}
