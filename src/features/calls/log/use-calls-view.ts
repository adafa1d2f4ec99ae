import { useEffect, useState } from "react";
import type { CallLogEntry } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";

export type CallsViewName = "logs" | "records" | "vidovars";

/** A new object for each time that a card or a notice leads to somebody's newest call. */
export interface Spotlight {
  readonly item: CallLogEntry;
}

export interface CallsViewProps {
  spotlight: Spotlight | undefined;
  isLit: boolean;
  /** Logs and records are searched by the same words. */
  search: string;
  onSearch: (search: string) => void;
  /** The only call whose records are wanted. */
  onlyCall: string | undefined;
  onShowAll: () => void;
}

const spotlightLasts = 3000;

/** Which view the Calls tab shows. Cards and notices lead to one of them. */
export function useCallsView() {
  const app = useAppState();
  const [view, show] = useState<CallsViewName>("logs");
  const [search, onSearch] = useState("");
  const [onlyCall, narrow] = useState<string>();
  const [spotlight, setSpotlight] = useState<Spotlight>();
  const [faded, setFaded] = useState<Spotlight>();
  useEffect(() => {
    const take = () => {
      const { calls, navigation } = app;
      if (navigation.takeNavToVidovArs()) show("vidovars");
      const records = navigation.takeNavToCallRecords();
      if (records) {
        show("records");
        narrow(records);
        onSearch("");
      }
      const peer = navigation.takeNavToCallPeer();
      if (!peer) return;
      show("logs");
      onSearch("");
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
  const onShowAll = () => narrow(undefined);
  const choose = (name: CallsViewName) => {
    if (name === "records") onShowAll();
    show(name);
  };
  const shown: CallsViewProps = {
    spotlight,
    isLit: spotlight !== faded,
    search,
    onSearch,
    onlyCall,
    onShowAll,
  };
  return { view, choose, shown };
}
