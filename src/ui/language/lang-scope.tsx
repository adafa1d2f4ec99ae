import { createContext, type ReactNode, useContext, useEffect, useMemo, useSyncExternalStore } from "react";
import type { Lang } from "./lang.ts";

/** A new object for each revision, so that a change of language reaches every view. */
const LangContext = createContext<{ lang: Lang } | undefined>(undefined);

export function LangScope({ lang, children }: { lang: Lang; children: ReactNode }) {
  const revision = useSyncExternalStore(
    (draw) => lang.listen(draw),
    () => lang.revision,
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the language changes in place
  const scope = useMemo(() => ({ lang }), [lang, revision]);
  useEffect(() => {
    document.documentElement.lang = scope.lang.code;
  }, [scope]);
  return <LangContext value={scope}>{children}</LangContext>;
}

/** The language, for what isn't shown by a `Text`: labels, hints, counted texts. The view is drawn again with it. */
export function useLang(): Lang {
  const scope = useContext(LangContext);
  if (!scope) throw new Error("this view has no language");
  return scope.lang;
}
