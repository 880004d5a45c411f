import type { Result } from '../../common/result';

/** The two results of an operation that has nothing more to tell. */
export const succeeded = (): Result => ({ success: true, error: '' });
export const failed = (error: string): Result => ({ success: false, error });
