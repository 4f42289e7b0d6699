/** The bundler gathers the style rules that a module imports. */
declare module '*.css'
