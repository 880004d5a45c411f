/*
 * Takes a newcomer from an empty token to a certificate that is enrolled, exported and deleted,
 * using only keys and what a screen reader would say. Each window has its own reader: `goTo` moves
 * the keyboard to a control, and `hears` waits for an announcement and then forgets what was said
 * so far. The steps depend on each other, as each needs the token, login or certificate from
 * before.
 */
import { execFileSync } from 'node:child_process';
import { afterAll, beforeAll, it, vi } from 'vitest';
import { signInThroughBrowser } from './browser-sign-in';
import { ADMIN_PIN, type Newcomer, USER_PIN, welcomeNewcomer } from './newcomer';
import { AS_ON_A_MAC, ScreenReader } from './screen-reader';
import { until } from './until';

vi.setConfig({ testTimeout: 240_000 });

let newcomer: Newcomer;
beforeAll(async () => {
  // Empty, it shows the same on Windows, where more can be heard.
  process.env['BROWSER_ARGUMENTS'] ??= AS_ON_A_MAC;
  // Has to follow the line above, since the browser's start script takes its arguments from the
  // environment.
  newcomer = await welcomeNewcomer();
});
afterAll(() => newcomer?.stop());

it('somebody who sees nothing gets a certificate with the keyboard alone, and hears each answer', async ({
  onTestFailed,
}) => {
  const { user, world, machine, program } = newcomer;
  onTestFailed(() => console.log(program.output().slice(-5000)));
  const { keyboard } = user.page;
  const reader = await ScreenReader.start(user.page);
  // A part of what is read out is enough to match. Adding the role, as in "Initialize, button",
  // tells a button from other controls of that name.
  const press = async (control: string) => {
    await reader.goTo(control);
    await keyboard.press('Enter');
  };
  /** Opens a menu and chooses in it. News of the main process can close it: then once more. */
  const choose = async (menu: string, entry: string) => {
    // The short limit notices a closed menu after five seconds instead of forty, and the menu is
    // then opened anew.
    await until(async () => {
      await press(menu);
      await reader.goTo(`${entry}, menuitem`, 'ArrowDown', 5000);
    });
    // Stands outside the retries, so that the entry is chosen just once.
    await keyboard.press('Enter');
  };
  const type = async (field: string, text: string) => {
    await reader.goTo(`${field}, textbox`);
    await keyboard.type(text);
  };

  await press('Halvern Vaultline');
  await reader.hears('Tokens / ');
  await choose('Quick actions', 'Initialize token');
  await type('New token administrator password *', ADMIN_PIN);
  await type('New PIN for user *', USER_PIN);
  await press('Initialize, button');
  await reader.hears('Token initialized');

  await choose('Quick actions', 'Login token');
  const pinPad = await until(() => program.page('pinpad'));
  // Started before the wrong PIN is entered, so that its first look already knows the regions in
  // which the refusal may appear.
  const pinReader = await ScreenReader.start(pinPad);
  await pinReader.goTo('Halvern Vaultline');
  await pinPad.keyboard.type('wrong-1234');
  await pinPad.keyboard.press('Enter');
  await pinReader.hears('Wrong PIN');
  // The refusal must also belong to what the focused control reads out, not just be announced
  // once.
  await pinReader.goTo('Wrong PIN');
  await pinPad.keyboard.type(USER_PIN);
  await pinPad.keyboard.press('Enter');
  await reader.hears('Logged into token');

  await choose('Menu, button', 'Sign in');
  await reader.hears('Sign in');
  await type('Sign in host URL *', world.address);
  await type('Account ID *', 'example');
  await keyboard.press('Enter');
  await reader.hears('Opening default browser');
  // As long as no link was opened, the rejection makes `until` ask again.
  const address = await until(() => machine.openedLinks()[0] ?? Promise.reject(new Error('No browser')));
  execFileSync('gio', [
    'open',
    await signInThroughBrowser(address.replace(world.address, world.localAddress), 'mara'),
  ]);
  await reader.hears('Sign in success');

  // The first certificate comes by itself.
  await press('Halvern Vaultline');
  // The buttons of the rows share name and role; the description with the owner's name tells them
  // apart.
  await reader.goTo('More actions, button, Mara Lindqvist');

  await press('Certificate profiles, link');
  await reader.hears('Certificate profiles');
  await choose('More actions, button, Email encryption', 'Enroll certificate');
  const form = await until(() => program.page('enroll'));
  const formReader = await ScreenReader.start(form);
  await formReader.goTo('Submit, button');
  await form.keyboard.press('Enter');
  await formReader.hears('Enrollment successful');

  await press('Dashboard, link');
  await press('Halvern Vaultline');
  await choose('More actions, button, Mara Lindqvist', 'Export');
  // Only checks that the keyboard gets to the format; the one already selected is exported.
  await reader.goTo('Select format, combobox');
  await press('Export, button');
  await reader.hears('Export successful');

  await choose('More actions, button, Mara Lindqvist', 'Delete');
  // The question is part of the button's description, so somebody who lands on it hears what Enter
  // will confirm.
  await reader.goTo('Delete, button, Are you sure');
  await keyboard.press('Enter');
  await reader.hears('Certificate deleted');
});
