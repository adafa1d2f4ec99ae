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

/** What the user's own files and programs are reached by. */
export interface UserSide {
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  read(path: string): Promise<string | undefined>;
  write(path: string, text: string): Promise<void>;
  remove(path: string): Promise<void>;
  /** Gives what the program prints, after it was given this on its input. Fails when it does, or isn't there. */
  ask(command: Command, input?: string): Promise<string>;
}

/** What differs between systems. */
export interface System {
  readonly open: (target: string) => Command;
  /** Where the system has a dialog for choosing the program. */
  readonly openWith?: (path: string) => Command;
  /** Each prints the chosen folder, and ends with 1 when it is closed. The first that is installed is taken. */
  readonly folderChoosers: readonly Command[];
  readonly folders: Record<UsualFolder, string>;
  /** Prints where the user keeps such files, which may have another name in their language. */
  readonly findFolder?: (folder: UsualFolder) => Command;
  /** Writes the entry in the menu, and has "velmura:" links lead to it unless another program has them. */
  enterMenu(own: OwnProgram, user: UserSide): Promise<void>;
  /** Also turns it on again where the user has turned it off in the system's own list. */
  startAtLogin(own: OwnProgram, user: UserSide): Promise<void>;
  stayAwayAtLogin(own: OwnProgram, user: UserSide): Promise<void>;
  loginState(own: OwnProgram, user: UserSide): Promise<LoginState>;
}

export const usualFolders = { pictures: "Pictures", videos: "Videos", downloads: "Downloads" };

/** What a start at login adds to the command: no window opens until somebody asks for one. */
export const atLogin = "--background";
