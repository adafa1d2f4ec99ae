/*
 * Leads a newcomer through the slides of `tourSlides`, one at a time. The slide reached is kept
 * both here and in `onboarding`, so a tour that is drawn anew goes on where it was. Skipping,
 * declining and allowing notifications all end in `markTourSeen`.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraTagline } from "#ui/brand/tagline.tsx";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { themeOf } from "#ui/theme/theme.ts";
import { ThemeScope } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./tour-overlay.module.css";
import { tourSlides } from "./tour-slides.ts";

/** Lies over the home of a new account, once. */
export function TourOverlay() {
  const { appearance, notices, onboarding, program } = useAppState();
  const newcomer = useApp(({ biometrics, devices, discovery, handles }) => ({
    handle: handles.myHandle,
    indiaWords: discovery.verify.indiaWords,
    hasBiometrics: biometrics.offered,
    hasWords: !devices.linkedWithoutWords,
  }));
  // Worked out at each render, so the number can change: two slides without the 12 words, four
  // with them, five if biometrics are offered too.
  const slides = tourSlides({ ...newcomer, device: program.platform.device.word });
  const [reached, setReached] = useState(onboarding.tourSlide);
  // The last slide may go while it is read, with what it offers.
  const index = Math.min(reached, slides.length - 1);
  // The index is within the list already; the fallback satisfies the type, which promises only a
  // first slide.
  const { icon, title, text } = slides[index] ?? slides[0];
  const isLast = index === slides.length - 1;
  // The tour's background is dark in every theme.
  const theme = useMemo(() => themeOf(appearance.appTheme.dark), [appearance]);
  const ways = useRef<HTMLElement>(null);
  // Once, after the first render, the main button gets the focus, and not "Skip", which comes
  // before it in the page.
  useEffect(() => ways.current?.querySelector("button")?.focus(), []);

  // Counts from the slide in view and not from `reached`, which may lie beyond the end after
  // slides have gone.
  function goOn(): void {
    onboarding.tourSlide = index + 1;
    setReached(index + 1);
  }
  const done = useAction(() => onboarding.markTourSeen());
  // Asks first and marks after. The answer isn't looked at, so a refusal ends the tour as well,
  // but if asking throws, the tour isn't marked as seen.
  const allow = useAction(async () => {
    await notices.health.askNotificationPermission();
    await onboarding.markTourSeen();
  });

  // The title is the key of the section, so each slide comes in as a new element. The marks
  // compare titles too, so no two slides may share one.
  return (
    <ThemeScope theme={theme}>
      <main className={styles.tour} data-testid="tour">
        <header>
          <TextButton label="Skip" onPressed={done.run} />
        </header>
        <div className={styles.stage} aria-live="polite">
          <section key={title} className={styles.slide}>
            <span className={styles.orb}>
              <Icon name={icon} size={46} />
            </span>
            <GradientText as="h1">{title}</GradientText>
            {index === 0 && <VelmuraTagline size={15} />}
            <Text {...worded(text)} as="p" className={styles.text} />
          </section>
        </div>
        <footer ref={ways} data-once>
          <div className={styles.marks}>
            {slides.map((slide) => (
              <span key={slide.title} data-current={slide.title === title} />
            ))}
          </div>
          <GradientButton
            label={isLast ? "Allow notifications" : "Next"}
            icon={isLast ? "check" : "arrowForward"}
            busy={allow.busy}
            onTap={isLast ? allow.run : goOn}
          />
          <div className={styles.later}>
            {isLast && <TextButton label="Not now" onPressed={allow.busy ? undefined : done.run} />}
          </div>
        </footer>
      </main>
    </ThemeScope>
  );
}
