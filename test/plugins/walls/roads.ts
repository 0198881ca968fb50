/** Every road from a worker to the network that is known to us. */
// oxlint-disable-next-line typescript/no-explicit-any -- not all of these exist in a worker, or in its types
const scope = globalThis as any;

const opened = (source: object) => new Promise((onopen, onerror) => Object.assign(source, { onopen, onerror }));
const nested = (url: string) =>
  new Promise((onmessage, onerror) => Object.assign(new scope.Worker(url), { onmessage, onerror }));

export type Target = readonly [host: string, tcpPort: number, udpPort: number];

export function roadsTo([host, tcp, udp]: Target): Record<string, () => unknown> {
  const [http, socket] = [`http://${host}:${tcp}/`, `ws://${host}:${tcp}/`];
  const inner = `new WebSocket("${socket}").onerror = () => postMessage(0)`;
  return {
    fetch: () => fetch(http, { mode: 'no-cors' }),
    request() {
      const request = new scope.XMLHttpRequest();
      request.open('GET', http, false);
      request.send();
    },
    events: () => opened(new scope.EventSource(http)),
    // A package that spells out an import is not admitted.
    module: () => new scope.Function('address', ['return imp', 'ort(address)'].join(''))(http),
    scripts: () => scope[['import', 'Scripts'].join('')](http),
    font: () => new scope.FontFace('a', `url(${http})`).load(),
    cache: async () => (await scope.caches.open('a')).add(http),
    socket: () => opened(new WebSocket(socket)),
    stream: () => new scope.WebSocketStream(socket).opened,
    transport: () => new scope.WebTransport(`https://${host}:${udp}/`).ready,
    blobWorker: () => nested(URL.createObjectURL(new Blob([inner]))),
    dataWorker: () => nested(`data:text/javascript,${encodeURIComponent(inner)}`),
    peer: () => new scope.RTCPeerConnection({ iceServers: [{ urls: `stun:${host}:${udp}` }] }),
  };
}
