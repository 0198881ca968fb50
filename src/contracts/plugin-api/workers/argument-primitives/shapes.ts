/** The checks of `shared/records/shapes.ts`, for the contracts of plugins. */
export * from '../../../shared/records/shapes.ts';
