/** The page's base look, before any feature's own style sheet. */
import './tokens.css';
import './base.css';
import './controls.css';
import './forms.css';
import './toolbars.css';
import './lists.css';
import './overlays.css';
import './states.css';
import './logs.css';
