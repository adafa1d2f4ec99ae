/** What a host tells the launcher before it ends. Launchers of older checkouts have to understand it. */
export interface RestartRequest {
  startAgainWith: string[];
}

/** Without one, as under `npm run dev`, nobody would start a new build. */
export const hasLauncher = process.send !== undefined;

export function askForRestart(args: string[]): Promise<unknown> {
  const request: RestartRequest = { startAgainWith: args };
  return new Promise((resolve) => process.send?.(request, undefined, undefined, resolve));
}
