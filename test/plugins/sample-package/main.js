/** The least that an entry script does. It stands alone, so that this folder is a package as it lies here. */
export function activate(link) {
  const send = (message) => link.send({ protocol: 3, ...message });
  link.onMessage(({ type, requestId }) => {
    if (type === 'ready') send({ type: 'ready-result', requestId, ok: true });
    if (type === 'invoke-command') send({ type: 'command-result', requestId, ok: true, value: 'Hello' });
  });
  for (const command of link.init.commands) send({ type: 'command-registered', command });
}
