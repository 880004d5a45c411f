/*
 * Draws the world's current state as one HTML page with buttons that change it. A button holds a
 * path and a JSON body in data attributes, and a single script at the end sends them with PUT to
 * the control routes. After a success the page reloads and is drawn again from the changed state,
 * so nothing is updated in place.
 */
import { EnrollStatus } from '../../common/enums';
import type { Reply } from './http/call';
import { escapeHtml, page } from './http/page';
import type { World } from './world';

/** What people can do to the world: one button for each. */
export function controlPage({ state }: World): Reply {
  // Falls back to the bare id, so that a row still appears when its person is no longer in the
  // state.
  const nameOf = (id: string) => state.people.find((person) => person.id === id)?.name ?? id;
  const profileOf = (id: string) => state.profiles.find((profile) => profile.id === id)?.name ?? id;
  const waiting = state.enrollments.filter(({ status }) => status === EnrollStatus.PENDING);
  // The five buttons for the web service each send a whole list of overrides, and the route puts
  // it in place of the old one. Pressing "Fails" after "Is slow" therefore ends the delay of 5000
  // ms, and the empty list of "Works" clears everything.
  return page(
    'The world outside',
    [
      `<p>Sign in with account ID <b>${state.authConfigs.map(({ extAcctId }) => extAcctId).join(', ')}</b> as `,
      `${state.people.map(({ name }) => escapeHtml(name)).join(' or ')}.</p>`,
      '<h2>Web service</h2>',
      button('Works', '/control/overrides', []),
      button('Is slow', '/control/overrides', [{ path: '/api', delayMs: 5000 }]),
      button('Fails', '/control/overrides', [{ path: '/api', status: 500 }]),
      button('Refuses', '/control/overrides', [{ path: '/api', status: 401 }]),
      button('Is down', '/control/overrides', [{ path: '/api', isDown: true }]),
      '<h2>Requests that wait</h2>',
      table(
        waiting.map(({ id, userId, certProfileId }) => [
          `${profileOf(certProfileId)} for ${nameOf(userId)}`,
          button('Approve', `/control/enrollment/${id}`, { status: 'ISSUED' }) +
            button('Reject', `/control/enrollment/${id}`, { status: 'REJECTED' }),
        ]),
      ),
      '<h2>Certificates</h2>',
      table(
        state.certificates.map(({ record: { id, userId, certProfileId, serialNumber, status } }) => [
          `${profileOf(certProfileId)} of ${nameOf(userId)}, ${serialNumber}: ${status}`,
          button('Revoke', `/control/cert/${id}`, { status: 'REVOKED' }) +
            button('Suspend', `/control/cert/${id}`, { status: 'SUSPENDED' }) +
            button('Restore', `/control/cert/${id}`, { status: 'VALID' }),
        ]),
      ),
      '<h2>Computers</h2>',
      table(
        state.devices
          .filter(({ isValid }) => isValid)
          .map(({ id, personId, createdAt }) => [
            `${nameOf(personId)}, since ${createdAt}`,
            button('Revoke', `/control/device/${id}`, { isValid: false }),
          ]),
      ),
      `<h2>Update feed</h2><p>Offers version ${escapeHtml(state.update.version)}.</p>`,
      button('Offer a new version', '/control/update', { version: '99.0.0' }),
      button('Offer none', '/control/update', { version: '1.0.0' }),
      SCRIPT,
    ].join(''),
  );
}

/**
 * `label` goes into the markup unescaped, so it must stay a fixed text and not come from the
 * state.
 */
function button(label: string, path: string, body: object): string {
  // The JSON is full of double quotes, which would end the attribute early if they weren't
  // escaped. The browser undoes the escaping when the script reads `dataset`.
  const data = `data-path="${escapeHtml(path)}" data-body="${escapeHtml(JSON.stringify(body))}"`;
  return `<button ${data}>${label}</button>`;
}

/**
 * The two cells differ: the text is plain and gets escaped here, while the buttons are finished
 * markup and pass through. Escaping a text before the call would show the entities on the page.
 */
function table(rows: [text: string, buttons: string][]): string {
  const lines = rows.map(([text, buttons]) => `<tr><td>${escapeHtml(text)}</td><td>${buttons}</td></tr>`);
  return rows.length > 0 ? `<table>${lines.join('')}</table>` : '<p>None.</p>';
}

/**
 * One listener serves the whole page. A click on something without `data-path` is ignored, and a
 * refusal must be JSON with a `message`, which the alert shows.
 */
const SCRIPT = `<script>
addEventListener('click', async ({ target }) => {
  const { path, body } = target.dataset;
  if (!path) return;
  const response = await fetch(path, { method: 'PUT', body });
  if (response.ok) location.reload();
  else alert((await response.json()).message);
});
</script>`;
