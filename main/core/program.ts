/** What everybody may ask about the program's own run. */
export const program = {
  /** Its windows close. From here on a failure is nobody's refusal: the PIN window closes with all others. */
  isEnding: false,
};
