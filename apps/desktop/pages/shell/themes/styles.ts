// A page imports this first, so that the sheets of the kit and of the views come after it and win.
import './narrowSymbols.css';
import './promptIcons.css';
import '@fontsource/inter/400.css';
import '@fontsource/inter/500.css';
import '@fontsource/inter/600.css';
import '@fontsource/jetbrains-mono/400.css';
import '@fontsource/jetbrains-mono/500.css';
import '@fontsource/jetbrains-mono/700.css';
import '@tovrel/shared/tokens.css';
import './base.css';
import '../kit/styles/index.css';
