/** The two ways in which a service call fails: the service layer refuses it, or its provider says that it failed. */

/** A refusal of the service layer, in the host and in a window. */
export class PluginMainServiceError extends Error {
  readonly code: string;

  constructor(code: string, message: string = code) {
    super(message);
    this.name = 'PluginMainServiceError';
    this.code = code;
  }
}

export function pluginMainServiceRefused(code: string, message?: string): PluginMainServiceError {
  return new PluginMainServiceError(code, message);
}

const DECLARED_CODE = /^(?!(?:service|plugin|provider|host_service)_)[a-z][a-z0-9_]{0,63}$/;

/** The code reaches the consumer unchanged, so it may not pass for one of the application's own. */
export function isPluginServiceDeclaredFailureCode(value: unknown): value is string {
  return typeof value === 'string' && DECLARED_CODE.test(value);
}

/** A failure that the provider's contract lists. It carries no text of the provider. */
export class PluginMainServiceDeclaredFailure extends Error {
  readonly code: string;

  constructor(code: unknown) {
    if (!isPluginServiceDeclaredFailureCode(code)) {
      throw pluginMainServiceRefused('service_response_invalid', 'The declared service failure code is invalid');
    }
    super('The service provider returned a declared failure');
    this.name = 'PluginMainServiceDeclaredFailure';
    this.code = code;
  }
}
