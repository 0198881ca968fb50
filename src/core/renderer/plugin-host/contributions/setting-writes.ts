export interface PluginSettingWritePorts {
  persist(): Promise<unknown>;
  readCurrent(): unknown;
  publish(value: unknown): void;
  failed(error: unknown): void;
}

/** Publishes the new value without waiting for the write. When that fails, subscribers end with what is stored. */
export function writePluginSetting(value: unknown, ports: PluginSettingWritePorts): void {
  const recover = (error: unknown): void => {
    ports.failed(error);
    ports.publish(ports.readCurrent());
  };
  try {
    ports.persist().catch(recover);
  } catch (error) {
    recover(error);
    return;
  }
  ports.publish(value);
}
