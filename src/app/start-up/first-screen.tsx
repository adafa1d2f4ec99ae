/*
 * Turns the name that `firstScreenOf` picks from the application's state into a component and
 * draws it, by way of one table.
 */
import type { ComponentType } from "react";
import { HomeScreen } from "#features/home/home-screen.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { type FirstScreenName, firstScreenOf } from "./first-screen.ts";
import { KeysOutOfReach } from "./keys-out-of-reach.tsx";
import { Splash } from "./launch-overlay.tsx";

/**
 * Being a `Record` over the names, it fails to compile when a new name has no screen. Splash, home
 * and the keys screen are imported up front, the others through `lazyView`.
 */
const screens: Record<FirstScreenName, ComponentType> = {
  splash: Splash,
  home: HomeScreen,
  keysOutOfReach: KeysOutOfReach,
  chooser: lazyView(
    () => import("#features/security/onboarding/choose-account-screen.tsx"),
    "ChooseAccountScreen",
  ),
  welcomeBack: lazyView(
    () => import("#features/security/onboarding/welcome-back-screen.tsx"),
    "WelcomeBackScreen",
  ),
  restoreOffer: lazyView(
    () => import("#features/backup/screens/restore-offer-screen.tsx"),
    "RestoreOfferScreen",
  ),
  terms: lazyView(() => import("#features/security/onboarding/eula-screen.tsx"), "EulaScreen"),
};

export function FirstScreen() {
  // Needs its capital letter, since JSX takes a lower-case name for an HTML element.
  const Screen = screens[useApp(firstScreenOf)];
  return <Screen />;
}
