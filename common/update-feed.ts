/** What the update server says of the newest version, in "latest.json". */
export interface UpdateFeed {
  /** A semantic version. */
  version: string;
  /** The installer's name beside the feed. */
  file: string;
  /** Of the installer, in hex. */
  sha512: string;
}
