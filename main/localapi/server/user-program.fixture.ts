import { connectProgram } from '../program';
import { APIService } from './api-service';

/** The local API of one user, and nothing else of the program. Its version is the user's id. */
export async function serveAs(userId: number): Promise<void> {
  connectProgram({ version: String(userId), activated: true, reloadDashboard: async () => {} });
  const service = APIService.getInstance();
  process.setgid?.(userId);
  process.setuid?.(userId);
  await service.start();
  console.log(`Port ${service.port}`);
}
