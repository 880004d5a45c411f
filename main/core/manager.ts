/** The base of long-lived owners of state. */
export class Manager {
  /**
   * In a subclass this is the subclass's own name, because `this.constructor` is the class that
   * was instantiated. `setName` can replace it later.
   */
  name = this.constructor.name;
  type = 'Manager';
  startedAt = new Date();
  updatedAt = new Date();
  status: 'ACTIVE' | 'INACTIVE' = 'INACTIVE';
  error = '';

  setName(name: string): void {
    this.name = name;
  }

  async start(): Promise<void> {
    this.status = 'ACTIVE';
  }

  async update(): Promise<void> {
    this.updatedAt = new Date();
  }

  async stop(): Promise<void> {
    this.status = 'INACTIVE';
  }
}
