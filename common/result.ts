/** What an operation answers that reports its failure instead of throwing it. */
export interface Result {
  success: boolean;
  /** The text to show; empty on success. */
  error: string;
}
