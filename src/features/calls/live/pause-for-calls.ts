import type { AppState } from "#core/hall.ts";

/** The user has placed, accepted or joined a call. */
export function isInCall(app: AppState): boolean {
  return app.calls.live?.isTaken ?? false;
}

/** Pauses a recording once the user places, accepts or joins a call. Returns a function that no longer does. */
export function pauseForCalls(app: AppState, pause: () => void): () => void {
  let wasInCall = isInCall(app);
  return app.listen(() => {
    const begins = isInCall(app) && !wasInCall;
    wasInCall = isInCall(app);
    if (begins) pause();
  });
}
