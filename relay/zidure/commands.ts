import { setOpened } from "./openings.ts";
import { onShelf, zidureStaff } from "./staff.ts";

/** What else the command line names. */
export interface Named {
  readonly note: string;
}

type Command = (folder: string, what: string, named: Named) => Promise<string | string[]>;

/** What whoever runs the relay can do on the public side, by the option of the command line. */
export const zidureCommands: Readonly<Record<string, Command>> = {
  "remove-post": zidureStaff.removePost,
  "give-mark": zidureStaff.giveMark,
  "refuse-mark": (folder, handle, { note }) => zidureStaff.refuseMark(folder, handle, note),
  open: (folder, part) => onShelf(folder, ({ store }) => setOpened(store, part, true)),
  close: (folder, part) => onShelf(folder, ({ store }) => setOpened(store, part, false)),
};
