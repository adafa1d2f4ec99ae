import type { Build } from "../build.ts";
import type { Platform } from "../platform/platform.ts";
import { AppState } from "./app-state.ts";
import { ChangeNotifier } from "./change-notifier.ts";
import { runTask } from "./tasks.ts";

/** One running Velmura: what belongs to the process, and the application of the account that is open in it. */
export class Program extends ChangeNotifier {
  app: AppState;
  /** Counts the accounts that were opened, so that views of one don't live on in the next. */
  openings = 1;

  constructor(
    readonly platform: Platform,
    readonly build: Build,
  ) {
    super();
    this.app = new AppState(this, "");
  }

  /** Comes to life for its user, and takes over what falls due in the background. */
  async start(): Promise<void> {
    await this.platform.tasks.attend((name) => runTask(this.app, name));
    await this.app.tell("load");
  }

  /** Closes the account that is open and puts the one of another slot in its place. */
  async open(slot: string): Promise<void> {
    await this.app.tell("stop");
    this.app = new AppState(this, slot);
    this.openings++;
    this.changed();
    await this.app.tell("load");
  }

  stop(): Promise<void> {
    return this.app.tell("stop");
  }
}

/** Does what fell due while nobody has the application open. */
export async function runAlone(platform: Platform, build: Build, task: string): Promise<void> {
  const program = new Program(platform, build);
  try {
    await program.app.tell("load");
    await runTask(program.app, task);
  } finally {
    await program.stop();
  }
}
