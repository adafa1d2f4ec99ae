import { useEffect, useState } from "react";
import type { CallLogEntry } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";

export type CallsViewName = "logs" | "vidovars";

/** A new object for each time that a card or a notice leads to somebody's newest call. */
export interface Spotlight {
  readonly item: CallLogEntry;
}

export interface CallsViewProps {
  spotlight: Spotlight | undefined;
  isLit: boolean;
}

const spotlightLasts = 3000;

/** Which view the Calls tab shows. Cards and notices lead to one of them. */
export function useCallsView() {
  const app = useAppState();
  const [view, show] = useState<CallsViewName>("logs");
  const [spotlight, setSpotlight] = useState<Spotlight>();
  const [faded, setFaded] = useState<Spotlight>();
  useEffect(() => {
    const take = () => {
      const { calls, navigation } = app;
      if (navigation.takeNavToVidovArs()) show("vidovars");
      const peer = navigation.takeNavToCallPeer();
      if (!peer) return;
      show("logs");
      const item = calls.log.entries.find((entry) => entry.peer === peer);
      if (item) setSpotlight({ item });
    };
    take();
    return app.listen(take);
  }, [app]);
  useEffect(() => {
    const timer = spotlight && app.clock.after(spotlightLasts, () => setFaded(spotlight));
    return () => timer?.stop();
  }, [app, spotlight]);
  return { view, show, spotlight, isLit: spotlight !== faded };
}
