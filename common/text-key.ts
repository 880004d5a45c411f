// biome-ignore lint/style/noRestrictedImports: a type alone, so nothing of main/ comes along.
import type texts from '../main/locales/en.json';

/** The key of a text of the main process: its place in the catalogue, such as "menu.exit". */
export type TextKey = Keys<typeof texts>;

type Keys<Texts> = {
  [Name in keyof Texts & string]: Texts[Name] extends string ? Name : `${Name}.${Keys<Texts[Name]>}`;
}[keyof Texts & string];
