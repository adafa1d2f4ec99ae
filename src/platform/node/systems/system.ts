import type { LoginState, UsualFolder } from "../../platform.ts";

/** A program and its arguments. No shell ever reads them. */
export type Command = readonly [program: string, ...args: string[]];

/** How the system starts the Velmura of one data folder. */
export interface OwnProgram {
  /** "velmura" for the usual folder. Any other has a name of its own, and so takes nothing over. */
  readonly name: string;
  /** Node.js, the launcher, and the folder where it isn't the usual one. */
  readonly command: Command;
  readonly launcher: string;
  /** An SVG. */
  readonly icon: string;
}

/** What a program is given beside its arguments. */
export interface Given {
  readonly input?: string | undefined;
  readonly env?: Record<string, string>;
}

/** What the user's own files and programs are reached by. */
export interface UserSide {
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  read(path: string): Promise<string | undefined>;
  write(path: string, text: string): Promise<void>;
  remove(path: string): Promise<void>;
  /** Gives what the program prints. Fails when it does, or isn't there. */
  ask(command: Command, given?: Given): Promise<string>;
}

/** How a sound is played once. The first that is there and can play it does. */
interface Player {
  readonly command: (path: string) => Command;
  readonly input?: (path: string) => string;
  /** It would play anything else as noise. */
  readonly wavesOnly?: true;
}

export interface Toast {
  /** A later one with this tag takes its place. */
  readonly tag: string;
  readonly title: string;
  readonly body: string;
  readonly stays: boolean;
  /** Without the system's own sound. */
  readonly silent: boolean;
  /** What the system opens after a tap. */
  readonly link: string;
  readonly buttons: readonly { readonly title: string; readonly link: string }[];
}

/** Notices of a system that has no service for them on a bus. */
interface Toasts {
  /** After a tap, the system opens its link. Otherwise it starts Velmura as from the menu. */
  readonly opensLinks: boolean;
  show(toast: Toast, user: UserSide): Promise<void>;
  withdraw(tags: readonly string[], user: UserSide): Promise<void>;
  /** The tags of those that are still there, where the system tells. */
  left?(user: UserSide): Promise<string[]>;
}

/** What differs between systems. */
export interface System {
  readonly players: readonly Player[];
  readonly toasts?: Toasts;
  readonly open: (target: string) => Command;
  /** Opens the folder of a file, with that selected. Linux has a service for it. */
  readonly reveal?: (path: string) => Command;
  /** Where the system has a dialog for choosing the program. */
  readonly openWith?: (path: string) => Command;
  /** Each prints the chosen folder, and ends with 1 when it is closed. The first that is installed is taken. */
  readonly folderChoosers: readonly Command[];
  readonly folders: Record<UsualFolder, string>;
  /** Prints where the user keeps such files, which may have another name in their language. */
  readonly findFolder?: (folder: UsualFolder) => Command | undefined;
  /** Has a file come down that only the system's own cloud has. Ends well once that has begun. */
  readonly bringDown?: (path: string) => Command;
  /** Writes the entry in the menu, and has "velmura:" links lead to it unless another program has them. */
  enterMenu(own: OwnProgram, user: UserSide): Promise<void>;
  /** Has the program start with the computer, also where the user has turned that off in the system's own list. */
  startAtLogin(own: OwnProgram, user: UserSide): Promise<void>;
  stayAwayAtLogin(own: OwnProgram, user: UserSide): Promise<void>;
  loginState(own: OwnProgram, user: UserSide): Promise<LoginState>;
}

export const usualFolders = { pictures: "Pictures", videos: "Videos", downloads: "Downloads" };

/** What a start at login adds to the command: no window opens until somebody asks for one. */
export const atLogin = "--background";
