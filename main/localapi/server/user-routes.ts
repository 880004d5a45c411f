import { Router } from 'express';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { describeProgram } from '../program';
import { sendText } from './api-session';
import { APISessionManager } from './api-session-manager';

const log = Logger.getLogger('APIService');

/** What this user's program answers to callers that are known to be its user's. */
export function createUserRoutes(): Router {
  const routes = Router();

  routes.post('/api/v1/handshake', (req, res) =>
    APISessionManager.getInstance().create().handshake(req, res),
  );

  routes.post('/api/v1/request', async (req, res) => {
    const session = APISessionManager.getInstance().get(req.get('Authorization') ?? '');
    if (!session) return sendText(res, { success: false, error: 'Session Not Found' });
    try {
      await session.process(req, res);
    } catch (error) {
      log.error(`request:${Misc.getErrMsg(error)}`);
      sendText(res, { success: false, error: `Caught Exception:${Misc.getErrMsg(error)}` });
    }
  });

  return routes.get('/api/v1/hello', (_req, res) => void res.json(describeProgram()));
}
