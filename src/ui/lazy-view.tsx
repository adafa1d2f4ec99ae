import { type ComponentType, type FunctionComponent, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { ProgressRing } from "./elements/progress-ring.tsx";
import styles from "./lazy-view.module.css";
import { useArrival } from "./reach.tsx";

type PropsOf<View> = View extends ComponentType<infer Props> ? Props & object : never;

/**
 * A view whose code is loaded when it is first shown, for wherever a view is taken: `pages.open`, sheets, layers.
 *
 *     const AboutPage = lazyView(() => import("./about-page.tsx"), "AboutPage");
 *
 * One that can't be loaded fails like one that can't be drawn: the user is told, a page closes, and a layer's screen
 * offers "Try again". Showing it again loads it again. Import nothing but types from its file in the usual way, or the
 * build puts it into the first script after all. `Meanwhile` stands in its place until then, and is given the same.
 */
export function lazyView<Module, Name extends keyof Module & string>(
  load: () => Promise<Module>,
  name: Name,
  Meanwhile: ComponentType<PropsOf<Module[Name]>> = Waiting,
): FunctionComponent<PropsOf<Module[Name]>> {
  type Props = PropsOf<Module[Name]>;
  // Remembered, so that a view that was shown before is there in its first frame.
  let loaded: ComponentType<Props> | undefined;

  function LazyView(props: Props) {
    const [{ View, failure }, settle] = useState<{ View?: typeof loaded; failure?: unknown }>({
      View: loaded,
    });
    useEffect(() => {
      if (View) return;
      load().then(
        (module) => {
          loaded = module[name] as ComponentType<Props>;
          // A field in it hears what is typed only with its effects, which React would put off until after the next key.
          flushSync(() => settle({ View: loaded }));
        },
        (failure) => settle({ failure }),
      );
    }, [View]);
    const arrive = useArrival();
    useEffect(() => {
      if (View) arrive();
    }, [View, arrive]);
    if (failure) throw failure;
    return View ? <View {...props} /> : <Meanwhile {...props} />;
  }
  LazyView.displayName = name;
  return LazyView;
}

export function Waiting() {
  return (
    <div className={styles.waiting}>
      <ProgressRing size={28} label="Loading…" />
    </div>
  );
}
