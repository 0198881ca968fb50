document.title = 'Vorn';
