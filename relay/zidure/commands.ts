import { adsStaff } from "./ads/staff.ts";
import { setOpened } from "./openings.ts";
import { onShelf, zidureStaff } from "./staff.ts";
import { walletStaff } from "./wallet/wallet-staff.ts";

/** What else the command line names. */
interface Named {
  readonly note: string;
  readonly credit: string;
}

type Command = (folder: string, what: string, named: Named) => Promise<string | string[]>;

/** All that waits for a decision, as lines for a terminal. */
export async function zidureLists(folder: string): Promise<string[]> {
  return [...(await zidureStaff.list(folder)), "", ...(await adsStaff.list(folder))];
}

/** What whoever runs the relay can do on the public side, by the option of the command line. */
export const zidureCommands: Readonly<Record<string, Command>> = {
  "remove-post": zidureStaff.removePost,
  "give-mark": zidureStaff.giveMark,
  "refuse-mark": (folder, handle, { note }) => zidureStaff.refuseMark(folder, handle, note),
  open: async (folder, part) => {
    if (part === "wallet") await walletStaff.makeKeys(folder);
    return await onShelf(folder, ({ store }) => setOpened(store, part, true));
  },
  close: (folder, part) => onShelf(folder, ({ store }) => setOpened(store, part, false)),
  grant: (folder, handle, { credit }) => adsStaff.grant(folder, handle, credit),
  approve: adsStaff.approve,
  refuse: (folder, booking, { note }) => adsStaff.refuse(folder, booking, note),
  stop: adsStaff.stop,
  "top-up": walletStaff.topUp,
};
