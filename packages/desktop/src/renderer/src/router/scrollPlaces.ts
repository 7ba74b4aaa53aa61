/**
 * The router looks into the session store for the places to which its pages were scrolled. Ours scroll nothing that
 * it knows of. Opening the store, and the error that the router catches when nothing is there, would keep every
 * window waiting.
 */
Object.defineProperty(window, 'sessionStorage', { value: { 'vue-router:scroll': '{}' } })
