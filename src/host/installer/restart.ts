/** What a host tells the launcher before it ends. Launchers of older checkouts have to understand it. */
export interface RestartRequest {
  startAgainWith: string[];
}

/** Without one, as under `npm run dev`, nobody would start a new build. */
export const hasLauncher = process.send !== undefined;

/**
 * The program that starts Velmura, for whatever is to start it later. Launchers of older checkouts don't name themselves, and
 * end when they are given an option that they don't know.
 */
export const launcherPath = hasLauncher ? process.env.VELMURA_LAUNCHER : undefined;

export function askForRestart(args: string[]): Promise<unknown> {
  const request: RestartRequest = { startAgainWith: args };
  return new Promise((resolve) => process.send?.(request, undefined, undefined, resolve));
}
