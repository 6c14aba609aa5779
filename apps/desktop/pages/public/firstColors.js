// Runs before anything is drawn, since the style sheets begin in the colours of the dark theme.
document.documentElement.style.setProperty('--color-bg', korvashPage.scheme.background);
