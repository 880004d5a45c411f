/** "text" is a key that writes something, "key" any other, also one that leads to the button or presses it. */
export type Press = 'pointer' | 'text' | 'key';

/** For so long nobody must have pressed anything before he can allow something. */
const PAUSE_MS: Record<Press, number> = {
  pointer: 1_000,
  // Whoever has typed elsewhere may take the mouse next.
  text: 5_000,
  key: 1_000,
};

/**
 * Says whether "Allow" may be pressed. A web page can choose a moment in which the user clicks or types elsewhere, so a
 * yes follows a pause. All times are those of a clock that only goes forward.
 */
export class AllowGuard {
  private pauseEndMs: number;
  private isLastAfterPause = false;
  private isOn = false;

  constructor(openedAtMs: number) {
    this.pauseEndMs = openedAtMs + PAUSE_MS.pointer;
  }

  /** Whether the button is on. It goes on only when the window looks, and off only with a press. */
  look(atMs: number): boolean {
    this.isOn ||= this.isPauseOver(atMs);
    return this.isOn;
  }

  /** Takes note of a press anywhere in the window, the button included. Gives whether the button stays on. */
  press(press: Press, atMs: number): boolean {
    this.isLastAfterPause = this.isPauseOver(atMs);
    this.pauseEndMs = Math.max(this.pauseEndMs, atMs + PAUSE_MS[press]);
    switch (press) {
      case 'text':
        this.isOn = false;
        break;
      case 'pointer':
        this.isOn &&= this.isLastAfterPause;
        break;
      case 'key':
        // A button that goes off loses the keyboard, and these keys lead to it.
        break;
    }
    return this.isOn;
  }

  /** Whether it counts that the button is pressed. A screen reader does so without a press that could be noted. */
  takesYes(atMs: number): boolean {
    return this.isOn && (this.isLastAfterPause || this.isPauseOver(atMs));
  }

  private isPauseOver(atMs: number): boolean {
    return atMs >= this.pauseEndMs;
  }
}
