export * from './compatibility.ts';
export * from './envelope.ts';
export * from './failure.ts';
export * from './report.ts';
export { homeDirPatterns, isSensitiveFieldName, REDACTED, scrubText, scrubValue, type ScrubContext } from './scrub.ts';
export { sanitizeBoundaryDetails, type BoundaryDetails } from './details.ts';
