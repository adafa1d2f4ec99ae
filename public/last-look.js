// Before the application is there, the launch picture has the colours that the window had when it was last closed.
if (matchMedia(localStorage.getItem("look-where") ?? "").matches)
  document.documentElement.style.cssText = localStorage.getItem("look") ?? "";
