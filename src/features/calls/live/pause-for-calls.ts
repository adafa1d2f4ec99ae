import type { AppState } from "#core/hall.ts";

/** Pauses a recording once the user places, accepts or joins a call. Returns a function that no longer does. */
export function pauseForCalls(app: AppState, pause: () => void): () => void {
  const isInCall = () => app.calls.live?.isTaken ?? false;
  let wasInCall = isInCall();
  return app.listen(() => {
    const begins = isInCall() && !wasInCall;
    wasInCall = isInCall();
    if (begins) pause();
  });
}
